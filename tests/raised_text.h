#pragma once

#include "common/system/general_exception.h"

#include <string>

/// The text of the exception that a call raises; empty when it raises none.
template <typename Call>
std::string raisedText(Call call) {
    try {
        call();
    } catch (const Common::GeneralException& exception) {
        return exception.message();
    }
    return {};
}
