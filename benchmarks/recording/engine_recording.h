#pragma once

#include "benchmarks/recording/random_data.h"

#include <cstdint>
#include <memory>
#include <string>

/// The whole engine without a window, recording into a folder with the native format.
class EngineRecording {
public:
    explicit EngineRecording(const std::string& folder);
    ~EngineRecording();

    /// So many frames from each camera, whose driver hands over whole frames as fast as it is
    /// asked; the seconds from the start until all lies on the drive. Raises when one is missing.
    double record(const RandomData& data, std::uint32_t width, std::uint32_t height, std::uint64_t frames,
                  int cameras);

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};
