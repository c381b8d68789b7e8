#pragma once

#include <cstdint>
#include <cstring>
#include <string>

namespace DirectShow {

/// A capture device's file, as long as it is open.
class VideoNode {
public:
    explicit VideoNode(const std::string& path);
    VideoNode(const VideoNode&) = delete;
    VideoNode& operator=(const VideoNode&) = delete;
    ~VideoNode();

    int descriptor() const { return m_descriptor; }
    /// From any thread; 0 or the error's number, which is that of the opening when that has failed.
    int request(unsigned long code, void* argument) const;

private:
    const int m_descriptor;
    const int m_openingError;
};

/// As the devices write their names: without a zero where there is no room for one.
template <std::size_t size>
std::string videoText(const std::uint8_t (&field)[size]) {
    const char* const text = reinterpret_cast<const char*>(field);
    return {text, strnlen(text, size)};
}

/// What a person can do about an error of a device.
std::string captureProblem(int error);

} // namespace DirectShow
