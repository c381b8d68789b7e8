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
/// If nobody waits for the complete event, it stays set. That does no harm, because it is reset before the
/// next sample. Two readers would each get only some of the samples, so a second reader is rejected.
class SharedSource {
public:
    struct Names {
        /// "pictures"
        const char* samples;
        const char *infoBlock, *sampleBlock, *readyEvent, *completeEvent;
    };
    /// What the samples are.
    struct Format {
        struct DeleteCaps {
            void operator()(GstCaps* caps) const { gst_caps_unref(caps); }
        };
        std::unique_ptr<GstCaps, DeleteCaps> caps;
        /// They lie in shared memory without padding.
        std::uint64_t rows = 1, rowSize = 0;
        /// In GStreamer's buffers.
        std::uint64_t stride = 0;
        /// Of one sample, in seconds.
        std::uint64_t durationNumerator = 1, durationDenominator = 1;
    };

    virtual ~SharedSource() = default;

    /// `start` and `create` raise `std::runtime_error`.
    void start();
    void stop();
    /// From any thread: `create` returns soon, until it is called off.
    void interrupt(bool isInterrupted) { m_isInterrupted = isInterrupted; }
    GstFlowReturn create(GstBuffer*& buffer);

    /// Of the samples; nothing before the start. The caller releases the caps.
    GstCaps* caps() const;
    std::optional<GstClockTime> duration() const;
    /// A sink showed what was made for the time `timestamp` too late.
    void noteLateness(GstClockTime timestamp, GstClockTimeDiff lateness);

protected:
    /// The info block begins with `numbersSize` bytes that describe the samples.
    SharedSource(GstBaseSrc* element, const Names& names, std::size_t numbersSize)
        : m_element(element), m_names(names), m_numbersSize(numbersSize) {}

    /// Raises `std::runtime_error` when the numbers make no sense.
    virtual Format readFormat(const char* numbers) const = 0;

private:
    /// To the other program.
    struct Connection {
        /// What the info block holds as long as the program is the same. Empty: it is another one.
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
    /// Locked: we are the only reader.
    std::unique_ptr<SharedBlock> m_info;
    /// Since the last sample.
    bool m_isConnectedAgain = false;

    mutable std::mutex m_mutex;
    std::unique_ptr<Connection> m_connection;
    /// Samples of this connection.
    std::uint64_t m_count = 0;
    /// When the first of them would have been, by now.
    GstClockTime m_origin = 0;
    /// The delay at the start applies once.
    bool m_wasDelayed = false;
};
