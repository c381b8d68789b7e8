#pragma once

#include <QImage>

#include <memory>

namespace TestClip {

/// Writes pictures to a compressed AVI file. Throws `std::runtime_error` on failure.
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
