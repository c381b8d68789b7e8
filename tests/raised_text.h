#pragma once

#include "common/system/general_exception.h"

#include <string>

/// Returns the text of the exception that `call` throws, or an empty string if it throws none.
template <typename Call>
std::string raisedText(Call call) {
    try {
        call();
    } catch (const Common::GeneralException& exception) {
        return exception.message();
    }
    return {};
}
