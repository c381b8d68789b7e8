#pragma once

class VideoLibraryFile;

/// Closes a recording behind its last whole frame: one whose program died, or whose writing
/// failed. The file must be locked for writing. False, leaving the file as it was, when there
/// is no whole frame.
bool finishUnclosedRecording(VideoLibraryFile& file);
