#pragma once

#include "common/misb/misb_decode_stream.h"

/// Receives streams for clients of the library. A `MISBDecodeStream` does the work. This class turns its
/// exceptions into return values.
class MISBDecoder : public iMISBDecoder {
public:
    ~MISBDecoder() override;

    bool start(const char* bindAddress, int port, const char* groupAddress, int reserved,
               int decode) override;
    bool stop() override;
    bool setDecoding(int id, bool enable) override;
    bool peekFrame(int id, int& width, int& height, int& colourCode, int& size, std::uint64_t& timestamp,
                   bool& startFlag) override;
    bool getFrame(int id, int& width, int& height, int& colourCode, std::uint8_t* destination, int& size,
                  std::uint64_t& timestamp, bool& startFlag) override;
    std::uint16_t makeStreamId(int program, int index) override;
    bool isHardwareDecoding() override;
    Bastra::String errorText() override;

private:
    template <typename Action>
    bool attempt(Action action);
    MISBDecodeStream& receiver();

    std::mutex m_mutex; ///< protects the other members
    std::unique_ptr<MISBDecodeStream> m_receiver;
    std::string m_errorText; ///< of the last call that could fail
};
