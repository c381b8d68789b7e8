#pragma once

#include <QCoreApplication>
#include <QLockFile>

/// Held by a test that puts files of its own beside the modules, or needs none there: all
/// test programs share that folder and run side by side.
class ProgramFolderLock {
public:
    ProgramFolderLock() { m_file.lock(); }

private:
    QLockFile m_file{QCoreApplication::applicationDirPath() + "/program_folder.lock"};
};
