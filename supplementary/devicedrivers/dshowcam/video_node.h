#pragma once

#include <cstdint>
#include <cstring>
#include <string>

namespace DirectShow {

/// The open file of a capture device.
class VideoNode {
public:
    explicit VideoNode(const std::string& path);
    VideoNode(const VideoNode&) = delete;
    VideoNode& operator=(const VideoNode&) = delete;
    ~VideoNode();

    int descriptor() const { return m_descriptor; }
    /// Sends a request to the device. Returns 0 or an error number. If the file couldn't be opened, every
    /// request returns that error. Thread-safe.
    int request(unsigned long code, void* argument) const;

private:
    const int m_descriptor;
    const int m_openingError;
};

/// Returns the text in a field of a device's response. If the text fills the field, it has no terminating
/// zero.
template <std::size_t size>
std::string videoText(const std::uint8_t (&field)[size]) {
    const char* const text = reinterpret_cast<const char*>(field);
    return {text, strnlen(text, size)};
}

/// Returns a message that describes a device's error and what the user can do about it.
std::string captureProblem(int error);

} // namespace DirectShow
