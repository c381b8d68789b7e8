/*
 * Paints the scenery for one moment of the clip, from back to front, so that each part covers the
 * ones behind it. Nothing is kept between calls: positions follow from `time` and the constants
 * below, so pictures can be drawn in any order. `drawLandscape` switches off the pen and the
 * helpers then set only brushes. Objects are placed in the coordinates of a `Layer`, which turns
 * them into positions on the screen. At time 1 every layer has moved by whole periods and looks as
 * it did at time 0.
 */
#include "clip_layout.h"
#include "drawing.h"

#include <cmath>
#include <random>

namespace TestClip {
namespace {

/// A moving layer of the landscape. Its content repeats after `period` pixels. During the clip, it moves by a
/// whole number of periods, so that the clip can be played in a loop.
struct Layer {
    // Must be positive, or the loops in `forEachPosition` would not end.
    double period;
    int periodsTraveled;

    /// Calls `draw` with each visible position of an object at `x` in the layer.
    template <typename Draw>
    void forEachPosition(double x, double time, double margin, Draw draw) const {
        // `fmod` keeps the sign, so the result lies between -period and period. A cloud at 60 with
        // period 400 is at 60 - 200 = -140 halfway through the clip. With margin 80 that is out of
        // sight, and the first position drawn is 260.
        double position = std::fmod(x - time * periodsTraveled * period, period);
        while (position > -margin)
            position -= period;
        // The loop above stopped at or left of `-margin`, so one period further is the leftmost
        // visible position.
        for (position += period; position < width + margin; position += period)
            draw(position);
    }
};

// The wave counts are integers, so the outline meets itself after a period without a step.
struct Hills {
    Layer layer;
    QRgb top, bottom;
    // `height` is the y of the middle line. The weights 1, 0.5 and 0.25 add up to 1.75, so hills
    // stay within 1.75 amplitudes of it.
    double height, amplitude;
    int waves[3]; // per period; each wave is half as high as the previous one
};

// The mountains stand still, the far hills move by 720 pixels during the clip and the near hills
// by 1080. This difference gives the impression of depth.
constexpr Hills mountains = {{1280, 0}, 0xffa9b4dc, 0xffe3dbe6, 178, 30, {4, 9, 15}};
constexpr Hills farHills = {{720, 1}, 0xff7fb0bd, 0xffb5d3c8, 216, 15, {2, 3, 7}};
constexpr Hills nearHills = {{1080, 1}, 0xff4f9a86, 0xff7dba8d, 244, 12, {2, 5, 7}};
constexpr Layer meadow = {groundTravel / 2, 2};

// Expects `x` in the layer, not on the screen. The result is a y on the screen.
double hilltop(const Hills& hills, double x) {
    double wave = 0, weight = 1;
    for (const int waves : hills.waves) {
        // The added `waves` is a phase, so that the waves don't all cross zero together at x = 0.
        wave += weight * std::sin(2 * M_PI * waves * x / hills.layer.period + waves);
        weight *= 0.5;
    }
    // Subtracted because y grows downwards.
    return hills.height - hills.amplitude * wave;
}

void drawHills(QPainter& painter, const Hills& hills, double time) {
    const double shift = time * hills.layer.periodsTraveled * hills.layer.period;
    // Starts with the lower right and lower left corners. The hilltops then follow from left to
    // right, which closes the outline without crossing it. The 4 extra pixels keep the smoothed
    // side edges out of the picture.
    Points outline{{width + 4.0, sceneBottom}, {-4, sceneBottom}};
    for (int x = -4; x <= width + 4; x += 4)
        outline << QPointF(x, hilltop(hills, x + shift));
    QLinearGradient color(0, hills.height - hills.amplitude, 0, hills.height + 60);
    color.setColorAt(0, hills.top);
    color.setColorAt(1, hills.bottom);
    painter.setBrush(color);
    painter.drawPolygon(outline);
}

void drawSky(QPainter& painter, double time) {
    QLinearGradient sky(0, 0, 0, 230);
    sky.setColorAt(0, 0xff3f8fd2);
    sky.setColorAt(0.55, 0xff9bd3ee);
    sky.setColorAt(1, 0xffffeecb);
    painter.fillRect(0, 0, width, sceneBottom, sky);

    const QPointF sun(520, 84);
    QRadialGradient glow(sun, 120);
    glow.setColorAt(0, QColor(255, 250, 220, 230));
    glow.setColorAt(0.3, QColor(255, 244, 200, 110));
    glow.setColorAt(1, QColor(255, 240, 190, 0));
    painter.setBrush(glow);
    painter.drawEllipse(sun, 120, 120);
    painter.setBrush(QColor(0xfffff8df));
    painter.drawEllipse(sun, 30, 30);

    constexpr Layer clouds = {400, 1};
    constexpr struct { double x, y, size; } layout[] = {{60, 56, 1}, {270, 112, 0.7}};
    for (const auto& [x, y, size] : layout) {
        // The margin of 80 exceeds the 58 pixels that a full-size cloud extends to each side, so
        // clouds don't pop in or out. `y` and `size` are copied by name because C++17 lambdas
        // can't capture structured bindings.
        clouds.forEachPosition(x, time, 80, [&, y = y, size = size](double position) {
            painter.save();
            painter.translate(position, y);
            painter.scale(size, size);
            QPainterPath cloud;
            // With the default odd-even rule, the overlaps of the three shapes would be holes. A
            // single path also keeps the translucent white from adding up there.
            cloud.setFillRule(Qt::WindingFill);
            cloud.addRoundedRect(-58, -12, 116, 24, 12, 12);
            cloud.addEllipse(QPointF(-18, -14), 24, 22);
            cloud.addEllipse(QPointF(16, -10), 19, 17);
            painter.setBrush(QColor(255, 255, 255, 215));
            painter.drawPath(cloud);
            painter.restore();
        });
    }
}

// Draws a trunk and three tiers, the widest first. With height 50, the tiers begin 7, 19 and 31
// above the foot, are 26, 20 and 14 wide and 20 high, so each overlaps the next.
void drawPine(QPainter& painter, double x, double foot, double height, QRgb color) {
    painter.setBrush(QColor(0xff6b4a36));
    painter.drawRect(QRectF(x - height * 0.04, foot - height * 0.2, height * 0.08, height * 0.2));
    painter.setBrush(QColor(color));
    for (int tier = 0; tier < 3; ++tier) {
        const double base = foot - height * (0.14 + 0.24 * tier), half = height * (0.26 - 0.06 * tier);
        painter.drawPolygon(Points{{x - half, base}, {x + half, base}, {x, base - height * 0.4}});
    }
}

void drawMeadow(QPainter& painter, double time) {
    QLinearGradient grass(0, 262, 0, sceneBottom);
    grass.setColorAt(0, 0xff8cc751);
    grass.setColorAt(1, 0xff4f9a3c);
    painter.fillRect(QRectF(0, 264, width, sceneBottom - 264), grass);

    std::minstd_rand random(5); // the same plants in every picture
    // Scales the generator's output to a number above 0 and up to `limit`.
    const auto upTo = [&random](double limit) { return limit * random() / random.max(); };
    for (int i = 0; i < 90; ++i) {
        // Each plant takes two random numbers, first for `x`, then for `depth`. Another call in
        // between would rearrange all later plants.
        const double x = upTo(meadow.period), depth = upTo(1);
        // Plants nearer to the viewer are lower and larger: depth 0 gives y 272 and size 4, depth
        // 1 gives y 338 and size 10.
        const double y = 272 + 66 * depth, size = 4 + 6 * depth;
        meadow.forEachPosition(x, time, 12, [&](double position) {
            if (i % 4 == 0) {
                constexpr QRgb petals[] = {0xffffffff, 0xffffd94a, 0xffe9559b, 0xff7a5fd0};
                // Flowers have the numbers 0, 4, 8 and so on, so `i / 4` counts them and the four
                // colors take turns. Plant 20 is flower 5 and gets color 1.
                painter.setBrush(QColor(petals[i / 4 % 4]));
                painter.drawEllipse(QPointF(position, y), size * 0.42, size * 0.34);
            } else {
                painter.setBrush(QColor(i % 2 ? 0xff3f8a36 : 0xffa5d65f));
                painter.drawPolygon(Points{{position - size * 0.5, y},
                                           {position - size * 0.6, y - size},
                                           {position, y - size * 0.5},
                                           {position + size * 0.2, y - size * 1.3},
                                           {position + size * 0.5, y}});
            }
        });
    }
}

} // namespace

void drawLandscape(QPainter& painter, double time) {
    painter.setPen(Qt::NoPen);
    drawSky(painter, time);
    drawHills(painter, mountains, time);
    drawHills(painter, farHills, time);
    drawHills(painter, nearHills, time);
    for (int i = 0; i < 9; ++i) {
        // The offsets 0, 37 and 74 make the spacing uneven. The last pine is at 1034, still within
        // the period of 1080.
        const double x = i * 120 + 37 * (i * 7 % 3);
        // The foot is 14 pixels below the ridge, so that no gap shows on a slope. It is computed
        // once, as the ridge is the same at each repetition.
        const double foot = hilltop(nearHills, x) + 14, height = 38 + 9 * (i * 5 % 4);
        nearHills.layer.forEachPosition(x, time, 30, [&](double position) {
            drawPine(painter, position, foot, height, i % 2 ? 0xff2f7465 : 0xff3a8570);
        });
    }
    drawMeadow(painter, time);
}

} // namespace TestClip
