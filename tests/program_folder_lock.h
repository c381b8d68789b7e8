#pragma once

#include <QCoreApplication>
#include <QLockFile>

/// Used by tests that add files next to the modules, or that need this folder without such files. All test
/// programs share the folder and run at the same time.
class ProgramFolderLock {
public:
    ProgramFolderLock() { m_file.lock(); }

private:
    QLockFile m_file{QCoreApplication::applicationDirPath() + "/program_folder.lock"};
};
