#pragma once

#include "common/data/buffer.h"

#include <cstdint>
#include <limits>
#include <mutex>
#include <string>

namespace Common::File {

/// Returns "Unknown error" for 0, "File not found" for 2, and the system's text for other codes.
std::string errorText(std::uint32_t code);
std::string lastErrorText();

/// Waits until an open file is completely stored on its drive. Returns an empty string, or the reason why
/// this isn't the case. One reason is that the file has been deleted.
std::string sync(int descriptor);
/// Returns true if an open file has been deleted, even if the drive only hides it as long as it is open.
bool isDeleted(int descriptor);
/// Returns the free space on the drive of an open file, in bytes, or 2^63 - 1 if it is unknown.
std::uint64_t availableSpace(int descriptor);
/// Waits until all files on the drive with this folder are stored. Returns an empty string, or the reason for
/// a failure.
std::string syncDrive(const std::string& folder);

/// Returns the mutex for operations on a file that only one thread of the process can do at a time. Each path
/// has its own mutex, because its drive may never respond.
std::mutex& lockOf(const std::string& path);

/// Returns the maximum size of files on the drive of an open file or folder. On many memory sticks, this is 4
/// GB. Returns 2^63 - 1 if the size is unknown. Changes the position in the file.
std::uint64_t maxFileSize(int descriptor);

/// Returns the file's content, up to `limit` bytes. Throws if the file is empty or can't be read.
BufferHandle readBuffer(const Bastra::String& path,
                        std::uint64_t limit = std::numeric_limits<std::uint64_t>::max());

/// Replaces the content of a file. Creates missing folders. Returns an empty string, or the reason for a
/// failure. After a failure, the file has its old content, unless its folder is read-only.
std::string replaceContent(const std::string& path, const void* data, std::uint64_t size);

/// Replaces the content of a file with the first bytes of the buffer. On failure, throws an exception with
/// the path and the reason.
void writeBufferPart(const Bastra::String& path, BufferHandle buffer, std::uint64_t limit);
void writeBuffer(const Bastra::String& path, BufferHandle buffer);

} // namespace Common::File
