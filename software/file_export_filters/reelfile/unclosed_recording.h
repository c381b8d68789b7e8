#pragma once

#include "software/file_export_filters/reelfile/recording_structure.h"

/// What an unclosed file with these streams holds: that of a recording whose program died, or
/// whose writing failed. Null when it has no whole frame. Changes nothing; to close what was found
/// finishes the file. Raises when the drive can't be read: there may be frames in that place.
std::unique_ptr<RecordingStructure> findWholeFrames(VideoLibraryFile& file,
                                                    std::vector<RecordingStructure::Stream> streams);
/// The same of a closed file whose index is damaged. What was found must not be closed.
std::unique_ptr<RecordingStructure> findFramesWithoutIndex(VideoLibraryFile& file,
                                                           std::vector<RecordingStructure::Stream> streams);
