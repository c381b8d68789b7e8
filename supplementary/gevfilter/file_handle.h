/*
 * Owns one file descriptor and closes it once: copying is deleted, and a negative number is kept
 * but never closed.
 */
#pragma once

#include <unistd.h>

/// Closes a file when it is destroyed.
class FileHandle {
public:
    explicit FileHandle(int number) : m_number(number) {}
    FileHandle(const FileHandle&) = delete;
    FileHandle& operator=(const FileHandle&) = delete;
    ~FileHandle() {
        if (m_number >= 0)
            close(m_number);
    }
    int number() const { return m_number; }

private:
    const int m_number;
};
