#pragma once

#include <exception>
#include <string>

/// Errors that occur when a camera's features are read or written. The text of each exception is a sentence
/// for the user.
namespace GenICam_3_1 {

class GenericException : public std::exception {
public:
    explicit GenericException(std::string description) : m_description(std::move(description)) {}

    /// Encoded in UTF-8.
    const char* what() const noexcept override { return m_description.c_str(); }
    const char* GetDescription() const noexcept { return what(); }

private:
    std::string m_description;
};

/// The feature is locked, not available, or can't be read or written.
class AccessException : public GenericException {
    using GenericException::GenericException;
};
/// The feature doesn't accept the value. In most cases, the text contains both the value and the limit.
class OutOfRangeException : public GenericException {
    using GenericException::GenericException;
};
/// The camera's description is invalid.
class LogicalErrorException : public GenericException {
    using GenericException::GenericException;
};
class RuntimeException : public GenericException {
    using GenericException::GenericException;
};
/// The camera replied with an error. Other requests may still succeed.
class RequestRejectedException : public RuntimeException {
    using RuntimeException::RuntimeException;
};
/// The camera didn't reply. Skip the other requests that were about to follow, because each of them would
/// probably time out as well.
class NoResponseException : public RuntimeException {
    using RuntimeException::RuntimeException;
};

} // namespace GenICam_3_1
