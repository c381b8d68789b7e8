#pragma once

#include <QImage>

#include <memory>

namespace TestClip {

/// Compresses pictures into an AVI file. Failures throw `std::runtime_error`.
class ClipWriter {
public:
    explicit ClipWriter(const char* path);
    ~ClipWriter();

    void write(const QImage& picture);
    void finish();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace TestClip
