#pragma once

#include <chrono>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include <fcntl.h>
#include <semaphore.h>

/// A program that hands over pictures (`kind` "AVI") or sound ("Sound").
class OtherProgram {
public:
    /// True if the tests have their own shared memory.
    static inline bool isPossible = false;

    /// `numbers` describes the samples.
    OtherProgram(const std::string& kind, const std::string& numbers, std::uint32_t sampleSize,
                 std::uint32_t startDelay = 0)
        : m_prefix("/dev/shm/DS" + kind + "FF"),
          m_ready(sem_open(('/' + kind + "ReadyEvent").c_str(), O_CREAT, 0600, 0)),
          m_complete(sem_open(('/' + kind + "CompleteEvent").c_str(), O_CREAT, 0600, 0)) {
        reset(m_ready);
        write("SampleBlock", std::string(1 + sampleSize, 0));
        write("InfoBlock",
              numbers + bytes<std::uint32_t>({1 + sampleSize, startDelay}) + std::string(200, 0));
    }
    ~OtherProgram() {
        sem_close(m_ready);
        sem_close(m_complete);
    }

    template <typename Number>
    static std::string bytes(const std::vector<Number>& numbers) {
        return {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(Number)};
    }
    static std::string pictures(std::uint32_t width, std::uint32_t height, std::uint32_t bytesPerPixel,
                                double rate) {
        return bytes<std::uint32_t>({height, width, bytesPerPixel, 0}) + bytes<double>({rate});
    }

    std::string path(const std::string& block) const { return m_prefix + block; }
    void write(const std::string& block, const std::string& content) const {
        std::ofstream(path(block), std::ios::binary) << content;
    }

    void handOver(const std::string& sample, char status = 1) const {
        std::fstream(path("SampleBlock"), std::ios::binary | std::ios::in | std::ios::out)
            << status << sample;
        reset(m_complete);
        sem_post(m_ready);
    }
    /// Returns false if no reader has taken the sample within this time.
    bool isTaken(std::chrono::seconds timeout = std::chrono::seconds(20)) const {
        timespec end{};
        clock_gettime(CLOCK_MONOTONIC, &end);
        end.tv_sec += timeout.count();
        return sem_clockwait(m_complete, CLOCK_MONOTONIC, &end) == 0;
    }

private:
    static void reset(sem_t* event) {
        while (sem_trywait(event) == 0) {
        }
    }

    const std::string m_prefix;
    sem_t* const m_ready;
    sem_t* const m_complete;
};
