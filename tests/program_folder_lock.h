#pragma once

#include <QCoreApplication>
#include <QLockFile>

/// Reserves the folder of the modules for one test. Used by tests that add files there, or that need the
/// folder without such files, because all test programs share it and run at the same time.
class ProgramFolderLock {
public:
    ProgramFolderLock() { m_file.lock(); }

private:
    QLockFile m_file{QCoreApplication::applicationDirPath() + "/program_folder.lock"};
};
