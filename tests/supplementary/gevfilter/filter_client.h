#pragma once

#include "interfaces/packet_filter.h"

#include <string>

/// A connection to the packet filter, with whatever requests a test wants.
class FilterClient {
public:
    struct Answer {
        std::uint32_t status;
        std::uint32_t length;
        std::string output;
    };

    FilterClient();
    FilterClient(const FilterClient&) = delete;
    FilterClient& operator=(const FilterClient&) = delete;
    ~FilterClient();

    void send(std::uint32_t code, const std::string& input = {}, std::uint32_t mostOutput = 0);
    bool isAnswered() const;
    Answer takeAnswer();
    Answer ask(std::uint32_t code, const std::string& input = {}, std::uint32_t mostOutput = 0) {
        send(code, input, mostOutput);
        return takeAnswer();
    }

private:
    const int m_handle;
    std::uint32_t m_mostOutput = 0;
};
