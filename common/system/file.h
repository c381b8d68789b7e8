#pragma once

#include "common/data/buffer.h"

#include <cstdint>
#include <limits>
#include <mutex>
#include <string>

namespace Common::File {

/// "Unknown error" for 0, "File not found" for 2, else the system's text.
std::string errorText(std::uint32_t code);
std::string lastErrorText();

/// Waits until an open file is on the drive. Else tells why it isn't, also when somebody has
/// deleted it.
std::string sync(int descriptor);
/// Also where the drive only hides it as long as it is open.
bool isDeleted(int descriptor);
/// On the drive of an open file; no limit when it can't tell.
std::uint64_t availableSpace(int descriptor);
/// Waits for all files of the drive that has the folder.
std::string syncDrive(const std::string& folder);

/// For what one thread of the process at a time may do with a file. Each path has its own, as its drive may
/// never answer.
std::mutex& lockOf(const std::string& path);

/// How large files can become on the drive of an open file or folder: 4 GB on many memory sticks.
/// Moves the file's position.
std::uint64_t maxFileSize(int descriptor);

/// The file's first bytes. Raises when there are none, or when it can't be read.
BufferHandle readBuffer(const Bastra::String& path,
                        std::uint64_t limit = std::numeric_limits<std::uint64_t>::max());

/// Gives a file another content, making missing folders. Else tells why not, and the file keeps the old one.
std::string replaceContent(const std::string& path, const void* data, std::uint64_t size);

/// The same with the first bytes of the buffer. Raises with the path and
/// the system's text when anything fails.
void writeBufferPart(const Bastra::String& path, BufferHandle buffer, std::uint64_t limit);
void writeBuffer(const Bastra::String& path, BufferHandle buffer);

} // namespace Common::File
