#pragma once

#include "interfaces/packet_filter.h"

#include <string>

/// A connection to the packet filter, with which tests can send any request.
class FilterClient {
public:
    struct Response {
        std::uint32_t status;
        std::uint32_t length;
        std::string output;
    };

    FilterClient();
    FilterClient(const FilterClient&) = delete;
    FilterClient& operator=(const FilterClient&) = delete;
    ~FilterClient();

    void send(std::uint32_t code, const std::string& input = {}, std::uint32_t maxOutputSize = 0);
    bool hasResponse() const;
    Response receiveResponse();
    Response request(std::uint32_t code, const std::string& input = {}, std::uint32_t maxOutputSize = 0) {
        send(code, input, maxOutputSize);
        return receiveResponse();
    }

private:
    const int m_handle;
    std::uint32_t m_maxOutputSize = 0;
};
