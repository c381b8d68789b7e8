#pragma once

#include "common/bastra/string.h"

#include <boost/shared_ptr.hpp>
#include <cstdint>

// The library qvmisb encodes and decodes H.264 pictures, and sends and receives live streams of them with
// MISB metadata. It is a shared library beside the program, and made for other programs. Ostrel itself only
// opens it in the MP4 format, to find out whether the computer has hardware for encoding.
//
// Clients only use this header. They get a shared pointer from a factory, and hold nothing else. Existing
// clients were built with the order of the virtual functions and the layout of `EncoderSettings`, so never
// change these. Functions don't throw unless their comment says so.
//
// Clients that call `errorText` also have to compile common/bastra/string.cpp.
//
// The ID of a stream is its PID. Its hundreds are the number of the program: stream 101 is in program 1. The
// type of a stream is 0x1B for H.264 pictures and 0x15 for metadata. Each stream gets another one for its
// metadata, whose ID is as far below the hundred as the stream's ID is above it. For stream 101, that is 99,
// which is in another program. To have the metadata in the same program, add a stream for them, for example
// 180. The receiver only returns pictures, no metadata.

#define QVMISB_API [[gnu::visibility("default")]]

/// How an `iCompEngine` encodes. `getDefaultSettings` fills all of it.
struct QVMISB_API EncoderSettings {
    std::int32_t targetUsage;           ///< 1 (best quality) to 7 (fastest)
    std::int32_t sessionImplementation; ///< what the engine's session runs on; `init` ignores it
    std::int32_t bitstreamBufferSize;   ///< bytes for one encoded picture
    /// 0 luma only: gray levels of the whole range; 1 one interleaved plane (4:2:0); 2 two planes.
    std::int32_t chromaMode;
    std::int32_t frameRate;
    std::int32_t gopPicSize;  ///< pictures from one I picture to the next
    std::int32_t gopRefDist;  ///< kept: pictures aren't held back, so there are no B pictures
    std::int32_t idrInterval; ///< kept: a receiver may begin at any I picture
    std::int32_t numRefFrame;
    std::int32_t rateControlMethod; ///< 1 CBR, 2 VBR, 3 CQP, 4 AVBR, 14 QVBR
    std::int32_t targetKbps;
    std::int32_t initialDelayInKB;
    std::int32_t maxKbps;
    std::int32_t qpI; ///< the quantisers are for CQP
    std::int32_t qpP;
    std::int32_t qpB;      ///< kept
    std::int32_t accuracy; ///< for AVBR, as is `convergence`
    std::int32_t convergence;
    std::int32_t qvbrQuality;
    std::int32_t bufferSizeInKB; ///< 0 means as `bitstreamBufferSize`
};
static_assert(sizeof(EncoderSettings) == 80);

/// Encodes single pictures to H.264: each `compress` makes one access unit. One thread at a
/// time uses an engine.
class QVMISB_API iCompEngine {
public:
    virtual ~iCompEngine();

    /// Copies the text without a terminating zero: pass a buffer of zeros.
    virtual void getLastError(char* buffer, int bufferSize) = 0;
    /// Of an odd size, the last column or row is left out.
    virtual bool init(const EncoderSettings& settings, int width, int height) = 0;
    /// `chroma` is interleaved unless there is a `secondChroma`. After a lost device the
    /// engine is of no more use.
    virtual bool compress(const std::uint8_t* luma, const std::uint8_t* chroma,
                          const std::uint8_t* secondChroma, std::int64_t frameNumber, bool verbose,
                          bool* deviceLost) = 0;
    virtual bool close() = 0;
    virtual bool getDefaultSettings(EncoderSettings* settings) = 0;

    /// The picture that was encoded last, valid until the next `compress` or `close`.
    virtual std::uint32_t encodedSize() = 0;
    virtual const std::uint8_t* encodedData() = 0;
    /// Bit 0 is set for an I picture.
    virtual std::uint16_t frameType() = 0;

    /// The parameter sets, valid from `init` until `close`.
    virtual const std::uint8_t* spsData() = 0;
    virtual const std::uint8_t* ppsData() = 0;
    virtual std::uint16_t spsSize() = 0;
    virtual std::uint16_t ppsSize() = 0;

    virtual int implementation() = 0;
    /// 0 software, 1 a hardware device, 2 other.
    virtual int implementationKind() = 0;
    /// 1 to 4, 0 without one.
    virtual int hardwareAdapter() = 0;
};

/// Decodes H.264 access units. One thread at a time uses an engine.
class QVMISB_API iDecompEngine {
public:
    virtual ~iDecompEngine();

    /// `header` is the first access unit, with its parameter sets.
    virtual bool init(const std::uint8_t* header, int length) = 0;
    /// True when there is a picture: luma, then interleaved chroma, both of the coded size.
    /// Without data it decodes what `init` was given.
    virtual bool decode(const std::uint8_t* data, int length, const std::uint8_t** picture, int* format) = 0;
    /// Copies the text without a terminating zero: pass a buffer of zeros.
    virtual void getLastError(char* buffer, int bufferSize) = 0;

    virtual std::uint16_t codedWidth() = 0;
    virtual std::uint16_t codedHeight() = 0;
    /// The visible size.
    virtual std::uint16_t cropWidth() = 0;
    virtual std::uint16_t cropHeight() = 0;
    virtual std::uint16_t chromaFormat() = 0;
    virtual bool isInitialized() = 0;

    virtual int requestedImplementation() = 0;
    /// 0 software, 1 a hardware device, 2 other.
    virtual int implementationKind() = 0;
    /// 1 to 4, 0 without one.
    virtual int hardwareAdapter() = 0;
};

/// Sends streams of pictures and metadata over the network, as one MPEG transport stream.
class QVMISB_API iMISBEncoder {
public:
    virtual ~iMISBEncoder();

    virtual bool addStream(int id, int streamType, bool encode, int width, int height) = 0;
    /// The bytes that were sent, 0 for none. `timestamp` counts 100 ns, `bitRate` kbit/s. Throws what
    /// the network refuses.
    virtual int sendFrame(int id, bool colour, const std::uint8_t* data, int size, std::uint64_t timestamp,
                          int quality, double frameRate, bool intraOnly, int bitRate) = 0;
    virtual bool reserved3() = 0;
    /// Throws what is wrong with an address.
    virtual bool open(const char* localAddress, int unused, const char* destinationAddress, int port) = 0;
    virtual bool close() = 0;
    virtual bool reserved6() = 0;
    virtual std::uint16_t makeStreamId(int program, int index) = 0;
    virtual bool isHardwareAvailable() = 0;
    virtual bool isHardwareStream(int id) = 0;
    virtual Bastra::String errorText() = 0;
};

/// Receives such a stream and decodes its pictures. Any thread may call it. What fails has an
/// `errorText`.
class QVMISB_API iMISBDecoder {
public:
    virtual ~iMISBDecoder();

    /// Joins the group if it is a multicast address, on the interface of the other one. Without
    /// `decode`, payloads stay as they were sent.
    virtual bool start(const char* bindAddress, int port, const char* groupAddress, int reserved,
                       int decode) = 0;
    virtual bool stop() = 0;
    virtual bool setDecoding(int id, bool enable) = 0;
    /// Tells about the oldest frame that waits; the latest three do. It is RGB24, or a payload,
    /// which has no width and height. `colourCode` is 1 for gray levels, else 2; `timestamp`
    /// counts 100 ns.
    virtual bool peekFrame(int id, int& width, int& height, int& colourCode, int& size,
                           std::uint64_t& timestamp, bool& startFlag) = 0;
    /// Takes it. `size` is what `destination` holds, and must be the frame's own.
    virtual bool getFrame(int id, int& width, int& height, int& colourCode, std::uint8_t* destination,
                          int& size, std::uint64_t& timestamp, bool& startFlag) = 0;
    virtual std::uint16_t makeStreamId(int program, int index) = 0;
    virtual bool isHardwareDecoding() = 0;
    virtual Bastra::String errorText() = 0;
};

// The factories; each lies beside the class that it makes. None returns null. `id` begins the
// engine's log lines, if it is to write any.
QVMISB_API boost::shared_ptr<iCompEngine> qvCreateEncoder(bool hardware, int id, bool logging);
QVMISB_API boost::shared_ptr<iDecompEngine> qvCreateDecoder(bool hardware, int id, bool logging);
/// Throws what is wrong with its setting in "misb.ini".
QVMISB_API boost::shared_ptr<iMISBEncoder> qvCreateMISBEncoder();
QVMISB_API boost::shared_ptr<iMISBDecoder> qvCreateMISBDecoder();
