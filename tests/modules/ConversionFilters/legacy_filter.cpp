/*
 * Mirrors the rows of plain byte buffers, with modes for refusal, failure and an untouched output
 * record. `outputFormat` must run before `processBuffer`, which takes its dimensions from the
 * stored input format.
 */
#include "common/system/raise.h"
#include "software/conversion_filters/common/filter_module.h"

#include <cstring>

using namespace Common;
using namespace Common::ConversionFilter;

namespace {

/// Uses the functions for plain buffers. Reverses each row, or does what the setting "Mode" says.
class LegacyFilter : public Interface {
public:
    explicit LegacyFilter(SettingValues& values) { values.getString("Mode", m_mode); }

    bool outputFormat(const LegacyFormat& in, LegacyFormat& out) override {
        m_format = in;
        if (is("Raise"))
            raise("This is on purpose.");
        // Reports success although `out` still holds what the caller put there.
        if (is("Leave the output record"))
            return true;
        out = in;
        return !is("Refuse the format");
    }

    bool processBuffer(const std::uint8_t* in, std::uint8_t* out) override {
        // No usable format was announced in this mode, so the size is fixed: the caller's buffer
        // needs at least 640 * 480 bytes.
        if (is("Leave the output record"))
            std::memset(out, 7, 640 * 480);
        else
            for (int y = 0; y < m_format.height; ++y)
                for (int x = 0; x < m_format.stride; ++x)
                    out[y * m_format.stride + x] = in[(y + 1) * m_format.stride - 1 - x];
        return !is("Fail at the pixels");
    }

private:
    bool is(const char* mode) const { return std::strcmp(m_mode, mode) == 0; }

    char m_mode[SettingValues::textSize] = "";
    LegacyFormat m_format{};
};

} // namespace

extern "C" Q_DECL_EXPORT Interface* qvOpenConversionFilter(SettingValues* values) {
    return new LegacyFilter(*values);
}
