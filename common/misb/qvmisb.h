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

/// Settings for an `iCompEngine`. `getDefaultSettings` fills in all fields.
struct QVMISB_API EncoderSettings {
    std::int32_t targetUsage;           ///< 1 (best quality) to 7 (fastest)
    std::int32_t sessionImplementation; ///< what the engine's session runs on; ignored by `init`
    std::int32_t bitstreamBufferSize;   ///< bytes for an encoded picture
    /// Format of the pictures. 0: only luma, with gray levels that use the full range. 1: 4:2:0 with one
    /// interleaved plane. 2: 4:2:2 with two planes.
    std::int32_t chromaMode;
    std::int32_t frameRate;
    std::int32_t gopPicSize;  ///< number of pictures from one I picture to the next
    std::int32_t gopRefDist;  ///< not used: pictures aren't delayed, so there are no B pictures
    std::int32_t idrInterval; ///< not used: receivers can begin at any I picture
    std::int32_t numRefFrame;
    std::int32_t rateControlMethod; ///< 1 CBR, 2 VBR, 3 CQP, 4 AVBR, 14 QVBR
    std::int32_t targetKbps;
    std::int32_t initialDelayInKB;
    std::int32_t maxKbps;
    std::int32_t qpI; ///< the quantizers are only for CQP
    std::int32_t qpP;
    std::int32_t qpB;      ///< not used
    std::int32_t accuracy; ///< only for AVBR, like `convergence`
    std::int32_t convergence;
    std::int32_t qvbrQuality;
    std::int32_t bufferSizeInKB; ///< 0: same as `bitstreamBufferSize`
};
static_assert(sizeof(EncoderSettings) == 80);

/// Encodes single pictures to H.264: each call to `compress` creates one access unit. Not thread-safe.
class QVMISB_API iCompEngine {
public:
    virtual ~iCompEngine();

    /// Copies the text without a terminating zero, so fill the buffer with zeros first.
    virtual void getLastError(char* buffer, int bufferSize) = 0;
    /// If the size is odd, the last column or row is omitted.
    virtual bool init(const EncoderSettings& settings, int width, int height) = 0;
    /// `chroma` is interleaved unless there is a `secondChroma`. If `deviceLost` is set to true, the engine
    /// can't be used any more.
    virtual bool compress(const std::uint8_t* luma, const std::uint8_t* chroma,
                          const std::uint8_t* secondChroma, std::int64_t frameNumber, bool verbose,
                          bool* deviceLost) = 0;
    virtual bool close() = 0;
    virtual bool getDefaultSettings(EncoderSettings* settings) = 0;

    /// The last encoded picture, valid until the next call to `compress` or `close`.
    virtual std::uint32_t encodedSize() = 0;
    virtual const std::uint8_t* encodedData() = 0;
    /// Bit 0 is set for I pictures.
    virtual std::uint16_t frameType() = 0;

    /// The parameter sets, valid from `init` until `close`.
    virtual const std::uint8_t* spsData() = 0;
    virtual const std::uint8_t* ppsData() = 0;
    virtual std::uint16_t spsSize() = 0;
    virtual std::uint16_t ppsSize() = 0;

    virtual int implementation() = 0;
    /// Returns 0 for software, 1 for a hardware device, 2 for anything else.
    virtual int implementationKind() = 0;
    /// Returns the number of the hardware device, from 1 to 4, or 0 if there is none.
    virtual int hardwareAdapter() = 0;
};

/// Decodes H.264 access units. Not thread-safe.
class QVMISB_API iDecompEngine {
public:
    virtual ~iDecompEngine();

    /// `header` is the first access unit, including its parameter sets.
    virtual bool init(const std::uint8_t* header, int length) = 0;
    /// Returns true if there is a picture: luma, followed by interleaved chroma, both in the coded size. If
    /// `data` is null, returns the picture of the previous access unit again. After `init`, this is the
    /// picture of `header`.
    virtual bool decode(const std::uint8_t* data, int length, const std::uint8_t** picture, int* format) = 0;
    /// Leaves the buffer unchanged, because decoders only report errors to the log.
    virtual void getLastError(char* buffer, int bufferSize) = 0;

    virtual std::uint16_t codedWidth() = 0;
    virtual std::uint16_t codedHeight() = 0;
    /// The visible size.
    virtual std::uint16_t cropWidth() = 0;
    virtual std::uint16_t cropHeight() = 0;
    virtual std::uint16_t chromaFormat() = 0;
    virtual bool isInitialized() = 0;

    virtual int requestedImplementation() = 0;
    /// Returns 0 for software, 1 for a hardware device, 2 for anything else.
    virtual int implementationKind() = 0;
    /// Returns the number of the hardware device, from 1 to 4, or 0 if there is none.
    virtual int hardwareAdapter() = 0;
};

/// Sends streams of pictures and metadata over the network, as one MPEG transport stream.
class QVMISB_API iMISBEncoder {
public:
    virtual ~iMISBEncoder();

    virtual bool addStream(int id, int streamType, bool encode, int width, int height) = 0;
    /// Returns the number of bytes sent, or 0 if nothing was sent. `timestamp` is in ticks of 100 ns,
    /// `bitRate` in kbit/s. Throws if the network reports an error.
    virtual int sendFrame(int id, bool colour, const std::uint8_t* data, int size, std::uint64_t timestamp,
                          int quality, double frameRate, bool intraOnly, int bitRate) = 0;
    virtual bool reserved3() = 0;
    /// Throws if an address or the port is invalid, or if the encoder is already open.
    virtual bool open(const char* localAddress, int unused, const char* destinationAddress, int port) = 0;
    virtual bool close() = 0;
    virtual bool reserved6() = 0;
    virtual std::uint16_t makeStreamId(int program, int index) = 0;
    virtual bool isHardwareAvailable() = 0;
    virtual bool isHardwareStream(int id) = 0;
    virtual Bastra::String errorText() = 0;
};

/// Receives such a stream and decodes its pictures. Thread-safe. If a function fails, `errorText` returns the
/// reason.
class QVMISB_API iMISBDecoder {
public:
    virtual ~iMISBDecoder();

    /// If `groupAddress` is a multicast address, joins this group on the network interface with
    /// `bindAddress`. If `decode` is 0, payloads stay as they were sent.
    virtual bool start(const char* bindAddress, int port, const char* groupAddress, int reserved,
                       int decode) = 0;
    virtual bool stop() = 0;
    virtual bool setDecoding(int id, bool enable) = 0;
    /// Describes the oldest of the available frames, which are the latest three. A frame is a picture in
    /// RGB24, or a payload as it was sent, which has no width and height. `colourCode` is 1 for gray levels
    /// and 2 for colors. `timestamp` is in ticks of 100 ns.
    virtual bool peekFrame(int id, int& width, int& height, int& colourCode, int& size,
                           std::uint64_t& timestamp, bool& startFlag) = 0;
    /// Copies the oldest frame to `destination` and removes it. `size` is the size of `destination`, and must
    /// be equal to that of the frame. Otherwise, the frame is lost: it is removed without being copied.
    virtual bool getFrame(int id, int& width, int& height, int& colourCode, std::uint8_t* destination,
                          int& size, std::uint64_t& timestamp, bool& startFlag) = 0;
    virtual std::uint16_t makeStreamId(int program, int index) = 0;
    virtual bool isHardwareDecoding() = 0;
    virtual Bastra::String errorText() = 0;
};

// Each of these functions is defined beside the class that it creates. They never return null. If `logging`
// is true, the engine writes to the log, and `id` is part of each line.
QVMISB_API boost::shared_ptr<iCompEngine> qvCreateEncoder(bool hardware, int id, bool logging);
QVMISB_API boost::shared_ptr<iDecompEngine> qvCreateDecoder(bool hardware, int id, bool logging);
/// Throws if the settings in "misb.ini" are invalid.
QVMISB_API boost::shared_ptr<iMISBEncoder> qvCreateMISBEncoder();
QVMISB_API boost::shared_ptr<iMISBDecoder> qvCreateMISBDecoder();
