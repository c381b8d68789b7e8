#pragma once

#include <memory>

class RecordingStructure;
class VideoLibraryFile;

/// What an unclosed file holds: that of a recording whose program died, or whose writing
/// failed. Null when it has no whole frame. Changes nothing; to close what was found finishes
/// the file.
std::unique_ptr<RecordingStructure> findWholeFrames(VideoLibraryFile& file);
