#pragma once

#include "supplementary/filefilt/shared_memory.h"

#include <gst/base/gstpushsrc.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

/// Hands on what another program places in shared memory, one sample after the other: a picture, or a
/// piece of sound. It is the inside of a GStreamer element.
///
/// Who waits for whom: the other program places a sample, takes back "complete", sets "ready", and waits
/// for "complete". This source waits for "ready", reads the sample, and sets "complete". It does so, too,
/// for a program that would else wait for ever:
/// - when there is nothing to deliver;
/// - when nothing has come for long: the program may wait for an earlier reader, which has died;
/// - when this source stops.
/// Whatever it sets stays set: the program may look for it late.
///
/// One source alone has the samples. It follows a program that begins anew, and describes others.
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

    /// Raises `std::runtime_error` when they make no sense.
    virtual Format readFormat(const char* infoBlock) const = 0;

private:
    /// To the other program.
    struct Connection {
        Format format;
        /// In milliseconds.
        std::uint32_t startDelay;
        /// The content of the info block.
        std::string info;
        SharedBlock samples;
        SharedEvent ready, complete;
    };

    std::unique_ptr<Connection> connect();
    /// The other program has begun anew.
    bool isOutdated() const;
    /// False: nobody takes the new format.
    bool reconnect();
    bool hasNothing() const;
    GstBuffer* readSample() const;
    void setTimes(GstBuffer* buffer);
    GstClockTime timeOf(std::uint64_t sample) const;

    GstBaseSrc* const m_element;
    const Names m_names;
    const std::size_t m_numbersSize;
    std::atomic<bool> m_isInterrupted = false;

    mutable std::mutex m_mutex;
    std::unique_ptr<Connection> m_connection;
    /// Samples so far.
    std::uint64_t m_count = 0;
    /// When the first one would have been, by now.
    GstClockTime m_origin = 0;
    /// The delay at the start applies once.
    bool m_wasDelayed = false;
};
