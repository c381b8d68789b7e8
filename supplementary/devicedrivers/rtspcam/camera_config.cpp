/*
 * Reads and changes the URL in a camera's stored settings, and derives the frame size declared to
 * the host.
 */
#include "supplementary/devicedrivers/rtspcam/camera_config.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

template <std::size_t size>
void setText(char (&field)[size], const QByteArray& text) {
    std::fill(std::copy(text.begin(), text.end(), field), std::end(field), '\0');
}

} // namespace

CameraUrl IpCameraConfig::cameraUrl() const {
    return CameraUrl(QByteArray(url, int(strnlen(url, sizeof url))));
}

bool IpCameraConfig::setUrl(const CameraUrl& changed) {
    const QByteArray host = changed.hostAndPort(), text = changed.withoutPassword();
    // Both are checked before either is written. `>=` leaves room for a final zero.
    if (host.size() >= int(sizeof address) || text.size() >= int(sizeof url))
        return false;
    setText(address, host);
    setText(url, text);
    return true;
}

DeclaredFrameSize::DeclaredFrameSize(const IpCameraConfig& config) {
    // Frames larger than 4 GB can't be described to the host.
    constexpr int minSide = 256, maxSide = 32767;
    // Side of a square with at least `imageBufferSize` pixels: the default 1'700'000 gives 1304.
    // It replaces a width or height below 1.
    const int side = int(std::ceil(std::sqrt(std::max(0, int(config.imageBufferSize)))));
    const auto sizeOf = [=](int configured) {
        return std::uint32_t(std::min(configured >= 1 ? configured : std::max(side, minSide), maxSide));
    };
    width = sizeOf(config.width);
    height = sizeOf(config.height);
}
