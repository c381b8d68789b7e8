#pragma once

#include "supplementary/filefilt/shared_memory.h"

#include <gst/base/gstpushsrc.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

/// Passes on the samples that another program places in shared memory, one after the other. A sample is a
/// picture or a piece of sound; the derived classes `CQVAvi` and `CQVSound` describe its format.
/// source_element.cpp turns them into GStreamer elements, so that all programs with GStreamer can use them.
///
/// The two programs take turns. The other program writes a sample, resets the complete event, sets the ready
/// event and waits for the complete event. This class waits for the ready event, resets it, reads the sample
/// and sets the complete event. dsvideo.txt has an example of the other program, which the tests run.
///
/// Without further rules, both programs could wait for each other forever:
/// - The other program may have nothing to deliver, and wait until we have noticed that. We set the complete
///   event within 100 ms.
/// - An earlier reader may have died before it set the complete event. We set it after 5 s without a sample.
/// - We may stop. We then set the complete event, whether or not there is a sample. The next sample waits for
///   the next reader.
/// - The other program may have been restarted, with other blocks, events or samples. We check its info block
///   ten times a second and before each sample, and connect again.
///
/// If the other program isn't waiting for the complete event, the event stays set. That does no harm, because
/// it is reset before the next sample. Two readers would each get only some of the samples, so a second
/// reader is rejected.
class SharedSource {
public:
    struct Names {
        /// What the samples are called in messages, such as "pictures".
        const char* samples;
        const char *infoBlock, *sampleBlock, *readyEvent, *completeEvent;
    };
    /// The format of the samples.
    struct Format {
        struct DeleteCaps {
            void operator()(GstCaps* caps) const { gst_caps_unref(caps); }
        };
        std::unique_ptr<GstCaps, DeleteCaps> caps;
        /// Size of a sample in shared memory, where rows have no padding.
        std::uint64_t rows = 1, rowSize = 0;
        /// Size of a row in GStreamer's buffers, including padding.
        std::uint64_t stride = 0;
        /// Duration of one sample in seconds, as a fraction.
        std::uint64_t durationNumerator = 1, durationDenominator = 1;
    };

    virtual ~SharedSource() = default;

    /// Connects to the other program. Throws `std::runtime_error` on failure.
    void start();
    void stop();
    /// While `isInterrupted` is true, `create` returns soon. Thread-safe.
    void interrupt(bool isInterrupted) { m_isInterrupted = isInterrupted; }
    /// Waits for the next sample and stores it in `buffer`. Throws `std::runtime_error` on failure.
    GstFlowReturn create(GstBuffer*& buffer);

    /// Returns the format of the samples, or null before `start`. The caller must release it.
    GstCaps* caps() const;
    /// Returns the duration of one sample, or nothing before `start`.
    std::optional<GstClockTime> duration() const;
    /// Processes a sink's report on how late it has shown the sample with the time `timestamp`. If that was
    /// too late, delays the following samples accordingly.
    void noteLateness(GstClockTime timestamp, GstClockTimeDiff lateness);

protected:
    /// The info block begins with `numbersSize` bytes that describe the samples.
    SharedSource(GstBaseSrc* element, const Names& names, std::size_t numbersSize)
        : m_element(element), m_names(names), m_numbersSize(numbersSize) {}

    /// Throws `std::runtime_error` if the numbers are invalid.
    virtual Format readFormat(const char* numbers) const = 0;

private:
    /// The connection to the other program.
    struct Connection {
        /// Content of the info block. If it changes, the other program has been restarted. Empty if we must
        /// connect again.
        std::string info;
        Format format;
        /// In milliseconds.
        std::uint32_t startDelay;
        SharedBlock samples;
        SharedEvent ready, complete;
    };

    void openInfo();
    std::string readInfo() const;
    std::unique_ptr<Connection> connect();
    bool hasProgramRestarted() const;
    void connectAgain();
    bool hasNothing() const;
    GstBuffer* readSample() const;
    void setTimes(GstBuffer* buffer);
    GstClockTime timeOf(std::uint64_t sample) const;

    GstBaseSrc* const m_element;
    const Names m_names;
    const std::size_t m_numbersSize;
    std::atomic<bool> m_isInterrupted = false;
    /// Locked, so that there is no other reader.
    std::unique_ptr<SharedBlock> m_info;
    /// True if we have connected again since the last sample.
    bool m_isConnectedAgain = false;

    mutable std::mutex m_mutex;
    std::unique_ptr<Connection> m_connection;
    /// Number of samples received over this connection.
    std::uint64_t m_count = 0;
    /// Time of the first of these samples, plus all delays since then.
    GstClockTime m_origin = 0;
    /// True after the first start, because the start delay applies only once.
    bool m_wasDelayed = false;
};
