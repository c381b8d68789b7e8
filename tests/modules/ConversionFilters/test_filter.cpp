/*
 * Converts frames byte by byte, or fails in a way chosen by a setting, so that a host's handling
 * of filters can be tested. The Ex function creates the filter from the settings, `outputDataType`
 * announces an unchanged copy of the input type, and `processFrame` delivers the frames. The forms
 * without Ex raise, which exposes a host that calls them although the Ex forms exist. A counter
 * shared by the module tells how many filters are alive.
 */
#include "common/system/raise.h"
#include "software/conversion_filters/common/filter_module.h"

#include <algorithm>
#include <stdexcept>
#include <thread>

using namespace Common;
using namespace Common::ConversionFilter;

namespace {

// A plain int, so filters must not be opened, destroyed or counted on several threads at once.
int openFilters = 0;

/// Changes every byte to byte x Factor + Amount, or does what the setting "Mode" says.
class TestFilter : public Interface {
public:
    TestFilter(SettingValues& values, void* context) : m_context(context) {
        values.getString("Mode", m_mode);
        values.getInteger("Factor", &m_factor);
        values.getInteger("Amount", &m_amount);
        ++openFilters;
    }
    ~TestFilter() override { --openFilters; }

    bool is(const char* mode) const { return std::string(m_mode) == mode; }

    bool usesDataTypeInterface() override { return true; }

    bool outputDataType(boost::shared_ptr<const DataType> in, DataTypeHandle& out) override {
        // The type is set before the mode is looked at, so a refusal comes with a filled `out`.
        out = in->clone();
        return !misbehave();
    }

    bool processFrame(boost::shared_ptr<const Frame> in, FrameHandle& out) override {
        // Hands back the input itself, so both handles then refer to one frame. "Nothing to do"
        // also succeeds, but leaves `out` alone.
        if (is("Same frame"))
            out = boost::const_pointer_cast<Frame>(in);
        if (is("Same frame") || is("Nothing to do"))
            return true;
        if (misbehave())
            return false;
        const Buffer& pixels = *in->getBuffer();
        // One byte other than zero is enough light. An empty buffer counts as dark.
        if (is("Need light") && std::all_of(pixels.getData(), pixels.getData() + pixels.getSize(),
                                            [](int byte) { return !byte; }))
            raise("It is dark.");
        // The host must ignore what a filter sets here.
        out = in->clone([](std::uint64_t size) { return Buffer::create(size); });
        out->setFrameNumber(99);
        out->getConversionSteps().clear();
        std::uint8_t* const bytes = out->getBuffer()->getData();
        // The cast keeps the low 8 bits: with factor 2 and amount 10, 200 gives 410 and is stored
        // as 154.
        for (std::uint64_t i = 0; i < out->getBuffer()->getSize(); ++i)
            bytes[i] = static_cast<std::uint8_t>(bytes[i] * m_factor + m_amount);
        if (is("Count")) {
            // Reading, yielding and then writing back makes overlapping calls visible as repeated
            // numbers. The number replaces the first four converted bytes, so the frame must have
            // at least that many.
            const std::uint32_t call = m_calls;
            std::this_thread::yield(); // a second call at the same time gets the same number
            m_calls = call + 1;
            reinterpret_cast<std::uint32_t*>(bytes)[0] = call;
        }
        // Overwrites the first bytes with the pointer itself, which lets a test compare it with
        // the one given at opening.
        if (is("Context"))
            reinterpret_cast<void**>(bytes)[0] = m_context;
        return true;
    }

private:
    /// Returns true to reject the frame.
    bool misbehave() const {
        // Both `outputDataType` and `processFrame` come here, so these modes already act when the
        // type is negotiated.
        if (is("Raise"))
            raise("This is on purpose.");
        if (is("Throw"))
            throw std::runtime_error("Anything can happen.");
        return is("Refuse");
    }

    char m_mode[SettingValues::textSize] = "Convert";
    int m_factor = 1;
    int m_amount = 1;
    void* const m_context;
    // Not protected by a mutex, because the host must only make one call at a time.
    std::uint32_t m_calls = 0;
};

} // namespace

extern "C" Q_DECL_EXPORT int testFiltersOpen() {
    return openFilters;
}

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo*) {
    raise("The Ex form goes first.");
}

extern "C" Q_DECL_EXPORT void
qvGetConversionFilterSettingsInfoEx(SettingsInfo* info, boost::shared_ptr<GenericConversionFilter> host) {
    const int one = 1;
    const char* const modes[] = {"Convert", "Count", "Context", "Same frame", "Nothing to do",
                                 "Refuse",  "Raise", "Throw",   "Need light"};
    addSelectionSetting(*info, "Mode", modes[0], modes);
    info->addInteger("Factor", &one);
    info->addInteger("Amount", &one);
    if (host)
        info->setDescription("Amount", host->applicationDirectory().c_str(), 1);
}

extern "C" Q_DECL_EXPORT Interface* qvOpenConversionFilter(SettingValues*) {
    raise("The Ex form goes first.");
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<GenericConversionFilter>, void* context) {
    char mode[SettingValues::textSize];
    // Handled before a `TestFilter` exists, so the count of open filters stays unchanged.
    if (values->getString("Mode", mode) && std::string(mode) == "Stay closed")
        return nullptr;
    return new TestFilter(*values, context);
}
