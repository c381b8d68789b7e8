/*
 * Renders one line of text to 8-bit coverage with Pango and FreeType. TextPainter stores only the
 * font name and height at first; the first draw() builds the Pango objects, and later calls reuse
 * them with a new text. The mask takes its size from the layout, so draw() must set the text
 * before it measures and measure before it renders.
 */
#include "software/conversion_filters/overlay/text_painter.h"

#include <pango/pangoft2.h>

#include <utility>

namespace Common::ConversionFilter {

namespace {

template <typename Object>
struct Unref {
    void operator()(Object* object) const { g_object_unref(object); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, Unref<Object>>;

} // namespace

/// Fonts aren't shared: FreeType's may be used by one thread at a time.
struct TextPainter::Pango {
    Pango(const std::string& font, int height)
        : fonts(pango_ft2_font_map_new()),
          context(pango_font_map_create_context(fonts.get())),
          layout(pango_layout_new(context.get())) {
        PangoFontDescription* const description = pango_font_description_new();
        pango_font_description_set_family(description, font.c_str());
        // Absolute sizes are in Pango units, 1024 to a pixel, so a height of 20 is passed as
        // 20480.
        pango_font_description_set_absolute_size(description, double(height) * PANGO_SCALE);
        pango_layout_set_font_description(layout.get(), description);
        pango_font_description_free(description);
        // A line break in the text doesn't start another line, so the mask stays one line high.
        pango_layout_set_single_paragraph_mode(layout.get(), true);
    }

    const Owned<PangoFontMap> fonts;
    const Owned<PangoContext> context;
    const Owned<PangoLayout> layout;
};

TextPainter::TextPainter(std::string font, int height) : m_font(std::move(font)), m_height(height) {}

TextPainter::~TextPainter() = default;

TextMask TextPainter::draw(const std::string& text) {
    if (!m_pango)
        m_pango = std::make_unique<Pango>(m_font, m_height);
    const char* end = nullptr;
    // `end` becomes the first invalid byte, or the end of the text. Of "ab", 0xFF, "c" only the
    // first two bytes are drawn.
    g_utf8_validate(text.data(), gssize(text.size()), &end);
    pango_layout_set_text(m_pango->layout.get(), text.data(), int(end - text.data()));

    TextMask mask;
    pango_layout_get_pixel_size(m_pango->layout.get(), &mask.width, &mask.height);
    mask.cover.resize(std::size_t(mask.width) * std::size_t(mask.height));
    FT_Bitmap bitmap{};
    bitmap.width = unsigned(mask.width);
    bitmap.rows = unsigned(mask.height);
    bitmap.pitch = mask.width;
    bitmap.buffer = mask.cover.data();
    bitmap.num_grays = 256;
    bitmap.pixel_mode = FT_PIXEL_MODE_GRAY;
    // A text without width leaves no buffer to render to.
    if (!mask.cover.empty())
        pango_ft2_render_layout(&bitmap, m_pango->layout.get(), 0, 0);
    return mask;
}

} // namespace Common::ConversionFilter
