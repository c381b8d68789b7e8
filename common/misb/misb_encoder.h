#pragma once

#include "common/misb/comp_engine.h"
#include "common/misb/implementation.h"
#include "common/misb/program_association_table.h"

#include <mutex>

/// Sends streams of pictures and other data. Compresses the pictures, unless the caller wants to send its
/// data as it is. A multiplexer, the `ProgramAssociationTable`, combines all streams into one transport
/// stream. Everything happens on the caller's thread. Thread-safe.
class MISBEncoder : public iMISBEncoder {
public:
    /// Throws if the settings are invalid.
    MISBEncoder();
    ~MISBEncoder() override;

    bool addStream(int id, int streamType, bool encode, int width, int height) override;
    int sendFrame(int id, bool colour, const std::uint8_t* data, int size, std::uint64_t timestamp,
                  int quality, double frameRate, bool intraOnly, int bitRate) override;
    bool reserved3() override { return false; }
    bool open(const char* localAddress, int unused, const char* destinationAddress, int port) override;
    bool close() override;
    bool reserved6() override { return true; }
    std::uint16_t makeStreamId(int program, int index) override;
    bool isHardwareAvailable() override;
    bool isHardwareStream(int id) override;
    Bastra::String errorText() override { return {}; }

private:
    struct MISBExtraInfo {
        int streamType = 0;
        bool encode = false; ///< otherwise, its payloads are sent as they are
        int width = 0, height = 0;
        bool colour = false;
        bool isInMultiplexer = false;         ///< the multiplexer knows it
        std::unique_ptr<CompEngine> engine{}; ///< only if `encode` is true, from the first picture on
        std::uint8_t cells = 0;               ///< number of its metadata cells
    };

    void addToMultiplexer(int id, MISBExtraInfo& stream);
    std::unique_ptr<CompEngine> makeEngine(int id, const MISBExtraInfo& stream, int size, int quality,
                                           double frameRate, bool intraOnly, int bitRate);
    /// Returns false if the picture is lost.
    bool compress(MISBExtraInfo& stream, const std::uint8_t* data, int size, std::uint64_t timestamp);

    std::mutex m_mutex; ///< protects the other members
    int m_implementation;
    DatagramSender m_sender;
    ProgramAssociationTable m_multiplexer{m_sender};
    std::map<int, MISBExtraInfo> m_streams;
};
