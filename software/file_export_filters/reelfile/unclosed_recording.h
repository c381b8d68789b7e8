#pragma once

#include "software/file_export_filters/reelfile/recording_structure.h"

/// Finds the complete frames of a recording that was never closed, because the program crashed or writing
/// failed. Doesn't need an index. Returns null if there is no complete frame. Doesn't change the recording;
/// to finish it, close the returned structure. Throws if the drive can't be read, because there may be frames
/// at that position.
std::unique_ptr<RecordingStructure> findWholeFrames(VideoLibraryFile& file,
                                                    std::vector<RecordingStructure::Stream> streams);
/// Finds the complete frames of a closed recording whose index is damaged. If the drive can't be read at some
/// position, only returns the frames before it. Returns null if there are none. Don't close the returned
/// structure.
std::unique_ptr<RecordingStructure> findFramesWithoutIndex(VideoLibraryFile& file,
                                                           std::vector<RecordingStructure::Stream> streams);
