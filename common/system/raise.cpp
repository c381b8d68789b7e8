#include "common/system/raise.h"

#include <exception>

namespace Common {

void raise(const std::string& message, std::source_location where) {
    report(Log::Error, message, where);
    raiseUnlogged(message, where);
}

void raiseUnlogged(const std::string& message, std::source_location where) {
    throw GeneralException(message, where.file_name(), static_cast<std::int32_t>(where.line()));
}

void report(Log::Level level, const std::string& message, std::source_location where) {
    const auto log = Log::instance();
    if (!log)
        return;
    Log::Item item{level, where.file_name(), static_cast<std::int32_t>(where.line()), {}, message};
    log->write(item);
    log->notify(item);
}

std::string currentExceptionText() {
    try {
        throw;
    } catch (const GeneralException& error) {
        return error.message();
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "Unknown error";
    }
}

} // namespace Common
