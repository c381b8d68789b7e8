#pragma once

#include "common/data/frame.h"
#include "common/data/setting.h"

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>

#include <cstdint>
#include <string>

/// The classes through which the program and its conversion filters communicate. Never change the order of
/// their virtual functions, because compiled modules depend on it.
namespace Common {

/// Describes frames to filters that use the functions for plain buffers.
struct LegacyFormat {
    std::int32_t videoFormat;
    std::int32_t bitDepth;
    std::int32_t width;
    std::int32_t stride;
    std::int32_t height;
};
static_assert(sizeof(LegacyFormat) == 20);

/// Services that the host offers to a filter. `context` is the value that was passed to the filter's open
/// function. Filters may keep the shared pointer to this object. The host must create that pointer from the
/// concrete type, because this class has no virtual destructor.
class GenericConversionFilter {
public:
    virtual BufferAllocator bufferAllocator() = 0;
    virtual FrameHandle cameraFrame(void* context, std::uint64_t frameNumber) = 0;
    virtual bool isLive(void* context) = 0;
    virtual std::string applicationDirectory() = 0;
    virtual std::string applicationDirectoryCopy() = 0;
    virtual std::string configDirectory() = 0;
    virtual bool isInteractive() = 0;
    virtual int controlCamera(void* context, std::uint16_t code, int value, std::intptr_t, std::intptr_t,
                              std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) = 0;

protected:
    ~GenericConversionFilter() = default;
};

namespace ConversionFilter {

/// Receives the declarations of a filter's settings. The filter first adds a setting, and then refers to it
/// by its name. The functions return false if there is no setting with this name or if it has another type.
/// When adding a setting, they return false if the name is already taken. This object exists only during the
/// call that receives it.
class SettingsInfo : public Bastra::Object {
public:
    virtual bool addInteger(const char* name, const int* value) = 0;
    virtual bool setIntegerMinimum(const char* name, const int* value) = 0;
    virtual bool setIntegerMaximum(const char* name, const int* value) = 0;
    virtual bool setIntegerStep(const char* name, const int* value) = 0;
    virtual bool addLargeInteger(const char* name, const std::int64_t* value) = 0;
    virtual bool setLargeIntegerMinimum(const char* name, const std::int64_t* value) = 0;
    virtual bool setLargeIntegerMaximum(const char* name, const std::int64_t* value) = 0;
    virtual bool addFloatingPoint(const char* name, const double* value) = 0;
    virtual bool setFloatingPointMinimum(const char* name, const double* value) = 0;
    virtual bool setFloatingPointMaximum(const char* name, const double* value) = 0;
    virtual bool setFloatingPointMidpoint(const char* name, const double* fraction, const double* value) = 0;
    virtual bool setFloatingPointLinear(const char* name, const bool* linear) = 0;
    virtual bool addString(const char* name, const char* value) = 0;
    virtual bool setStringLimit(const char* name, int limit) = 0;
    virtual bool addBoolean(const char* name, const bool* value) = 0;
    virtual bool addSelection(const char* name, const char* defaultChoice) = 0;
    virtual bool addSelectionValue(const char* name, const char* choice) = 0;
    virtual bool addDependency(const char* name, const char* choice, const char* dependentSetting) = 0;
    virtual bool addFile(const char* name, const char* path, const char* filter, const char* extension) = 0;
    virtual bool addFont(const char* name, const char* font) = 0;
    /// `color` points to three bytes: red, green and blue.
    virtual bool addColor(const char* name, const std::uint8_t* color) = 0;
    virtual bool addCommand(const char* name, boost::function<void(const Setting::Value&)> command) = 0;
    virtual bool setDescription(const char* name, const char* text, int option) = 0;
    virtual bool setGroup(const char* name, const char* group, int option) = 0;
};

/// Provides the values of a filter's settings. If there is no value with this name and type, the functions
/// return false and leave the destination unchanged. This object exists only during the call to the open
/// function.
class SettingValues : public Bastra::Object {
public:
    /// Size of the buffer that `getString` needs, in bytes, including the terminating zero.
    static constexpr std::size_t textSize = 256;

    virtual bool getColor(const char* name, std::uint8_t* color) = 0;
    virtual bool getBoolean(const char* name, bool* value) = 0;
    virtual bool getString(const char* name, char* value) = 0;
    virtual bool getFloatingPoint(const char* name, double* value) = 0;
    virtual bool getLargeInteger(const char* name, std::int64_t* value) = 0;
    virtual bool getInteger(const char* name, int* value) = 0;
};

/// A conversion filter. Only one thread at a time calls it. The module that created it also deletes it, in
/// `qvCloseConversionFilter`. To reject a frame or a format, its functions return false or throw a
/// `GeneralException`.
class Interface {
public:
    virtual ~Interface() = default;

    // Functions for plain buffers. The host uses them only if `usesDataTypeInterface` returns false.
    virtual bool outputFormat(const LegacyFormat& in, LegacyFormat& out) {
        out = in;
        return true;
    }
    virtual bool processBuffer(const std::uint8_t* /*in*/, std::uint8_t* /*out*/) { return false; }
    virtual int reserved3() { return 0; }

    virtual bool usesDataTypeInterface() { return false; }
    virtual bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) {
        out = boost::const_pointer_cast<DataType>(in);
        return false;
    }
    /// If there is nothing to do, the filter can return true and leave `out` empty. The host then keeps using
    /// the input frame.
    virtual bool processFrame(boost::shared_ptr<const Frame> /*in*/, FrameHandle& /*out*/) { return false; }
    virtual std::uint32_t outputBufferSize(boost::shared_ptr<const DataType> /*in*/) { return 0; }
    virtual int reserved8() { return 0; }
    virtual bool reserved9() { return false; }
    virtual void setParameter(bool) {}
    /// Receives the start time of the recording that the next frames belong to, in ticks of 100 ns since
    /// 1601.
    virtual void reserved11(std::uint64_t /*start*/) {}
};

// The functions that a module exports: `qvOpenConversionFilterEx`, `qvOpenConversionFilter`,
// `qvGetConversionFilterSettingsInfoEx`, `qvGetConversionFilterSettingsInfo` and `qvCloseConversionFilter`.
// One of the two open functions is required. If a module has a function with and without "Ex", the program
// uses only the one with "Ex".
using OpenEx = Interface* (*)(SettingValues* values, boost::shared_ptr<GenericConversionFilter> host,
                              void* context);
using Open = Interface* (*)(SettingValues* values);
using GetSettingsInfoEx = void (*)(SettingsInfo* info, boost::shared_ptr<GenericConversionFilter> host);
using GetSettingsInfo = void (*)(SettingsInfo* info);
using Close = void (*)(Interface* filter);

} // namespace ConversionFilter
} // namespace Common
