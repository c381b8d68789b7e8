#include "software/conversion_filters/overlay/draw_text.h"

#include <pango/pangoft2.h>

#include <memory>

namespace Common::ConversionFilter {

namespace {

template <typename Object>
struct Unref {
    void operator()(Object* object) const { g_object_unref(object); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, Unref<Object>>;

/// Returns the fonts of the current thread. Finding a font takes many times longer than drawing with it, and
/// would delay the pictures in the windows. So each thread keeps its fonts. Threads can't share them, because
/// they aren't thread-safe.
PangoContext* fonts() {
    thread_local const Owned<PangoFontMap> map(pango_ft2_font_map_new());
    thread_local const Owned<PangoContext> context(pango_font_map_create_context(map.get()));
    return context.get();
}

} // namespace

TextMask drawText(const std::string& text, const std::string& font, int height) {
    const Owned<PangoLayout> layout(pango_layout_new(fonts()));
    PangoFontDescription* const description = pango_font_description_new();
    pango_font_description_set_family(description, font.c_str());
    pango_font_description_set_absolute_size(description, double(height) * PANGO_SCALE);
    pango_layout_set_font_description(layout.get(), description);
    pango_font_description_free(description);
    pango_layout_set_single_paragraph_mode(layout.get(), true);
    const char* end = nullptr;
    g_utf8_validate(text.data(), gssize(text.size()), &end);
    pango_layout_set_text(layout.get(), text.data(), int(end - text.data()));

    TextMask mask;
    pango_layout_get_pixel_size(layout.get(), &mask.width, &mask.height);
    mask.cover.resize(std::size_t(mask.width) * std::size_t(mask.height));
    FT_Bitmap bitmap{};
    bitmap.width = unsigned(mask.width);
    bitmap.rows = unsigned(mask.height);
    bitmap.pitch = mask.width;
    bitmap.buffer = mask.cover.data();
    bitmap.num_grays = 256;
    bitmap.pixel_mode = FT_PIXEL_MODE_GRAY;
    if (!mask.cover.empty())
        pango_ft2_render_layout(&bitmap, layout.get(), 0, 0);
    return mask;
}

} // namespace Common::ConversionFilter
