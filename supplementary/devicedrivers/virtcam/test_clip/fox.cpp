/*
 * Draws a trotting fox from curves and thick lines. `drawFox` turns the time into a step phase,
 * from which the legs, the tail and the bounce follow, and paints from the far side to the near
 * side. The helpers share the painter's state: they rely on its scale and offset, and the filled
 * shapes need the pen to be off. `drawFox` leaves transformation, pen and brush changed, so a
 * caller that draws more has to restore them.
 */
#include "drawing.h"

#include <cmath>

namespace TestClip {
namespace {

constexpr double scale = 1.25;
constexpr QRgb orange = 0xffe8702a, shade = 0xffb9501d, cream = 0xfffff3e2, dark = 0xff3b2a2a;

/// Returns the position of a paw, relative to the ground below its joint. `phase` runs from 0 to 1 during a
/// step. In the first half, the paw is on the ground and moves back with it. In the second half, it swings
/// forward through the air.
QPointF pawAt(double phase) {
    // In units of the scaled fox, this is 2400 / 20 / 4 / 1.25 = 24. During half a step, the paw
    // moves back from 24 to -24, which is 48 units or 60 pixels, just as far as the ground moves
    // in that time.
    const double reach = groundTravel / steps / 4 / scale;
    // Keeps only the fraction, so callers can add 0.5 for the opposite legs without wrapping.
    phase -= std::floor(phase);
    if (phase < 0.5)
        return {reach * (1 - 4 * phase), 0};
    const double swing = 2 * phase - 1;
    // Begins at -24 and ends at 24, where the other half ends and begins, so the paw doesn't jump.
    // It rises by up to 20 units, with negative y pointing up.
    return {-reach * std::cos(M_PI * swing), -20 * std::sin(M_PI * swing)};
}

/// Draws a leg with two bones of equal length. `bend` is 1 or -1, for the side to which the knee bends.
void drawLeg(QPainter& painter, QPointF joint, double phase, double bend, QRgb fur) {
    // The paw's line is 8 units thick, so its center is 4 above the ground.
    const QPointF paw = QPointF(joint.x(), -4) + pawAt(phase);
    const QPointF span = paw - joint;
    const double distance = std::hypot(span.x(), span.y()), bone = 31;
    // Half the distance, this offset and a bone form a right triangle. For a joint at -56 with the
    // paw straight below, the distance is 52 and the offset is sqrt(961 - 676), about 17. The
    // maximum with 0 avoids the root of a negative number if the paw is out of reach.
    const double out = std::sqrt(std::max(bone * bone - distance * distance / 4, 0.0));
    // The vector is `span` turned by a right angle. For a paw below the joint, a `bend` of 1 moves
    // the knee to the right, where the head is.
    const QPointF knee = joint + span / 2 + QPointF(span.y(), -span.x()) / distance * out * bend;

    const auto stroke = [&](QRgb color, double thickness, const Points& line) {
        painter.setPen(QPen(QColor(color), thickness, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.drawPolyline(line);
    };
    // The three overlapping strokes get thinner toward the paw, so the leg tapers. The last one
    // adds 5 units for the toes.
    stroke(fur, 15, {joint, joint + (knee - joint) * 0.8});
    stroke(fur, 10, {joint, knee, knee + (paw - knee) * 0.3});
    stroke(dark, 8, {knee + (paw - knee) * 0.4, paw, paw + QPointF(5, 0)});
    // The shapes drawn after a leg have no outline, so the pen has to be off again.
    painter.setPen(Qt::NoPen);
}

void drawTail(QPainter& painter, double sway) {
    QPainterPath tail(QPointF(-48, -70));
    // The end of the tail moves by twice the sway of the control points, while its base stays
    // fixed to the body.
    tail.cubicTo(-70, -92 + sway, -112, -96 + sway, -150, -66 + 2 * sway);
    tail.cubicTo(-122, -46 + sway, -80, -44 + sway, -46, -58);
    painter.setBrush(QColor(orange));
    painter.drawPath(tail);
    QPainterPath tip;
    tip.addEllipse(QPointF(-146, -67 + 2 * sway), 32, 40);
    painter.setBrush(QColor(cream));
    // The intersection keeps the light tip inside the outline of the tail, wherever the sway moves
    // it.
    painter.drawPath(tail & tip);
}

void drawBody(QPainter& painter) {
    QPainterPath body(QPointF(-56, -62));
    body.cubicTo(-56, -84, -30, -84, -6, -80);
    body.cubicTo(18, -76, 34, -84, 56, -104);
    body.cubicTo(74, -100, 82, -88, 72, -72);
    body.cubicTo(64, -50, 48, -42, 30, -44);
    body.cubicTo(6, -48, -14, -50, -30, -46);
    body.cubicTo(-46, -42, -56, -50, -56, -62);
    painter.setBrush(QColor(orange));
    painter.drawPath(body);
    QPainterPath chest(QPointF(80, -94));
    chest.cubicTo(60, -84, 52, -62, 40, -43);
    chest.cubicTo(60, -40, 90, -60, 80, -94);
    painter.setBrush(QColor(cream));
    painter.drawPath(body & chest);
}

void drawHead(QPainter& painter) {
    const auto ear = [&](double x, double y, QRgb color) {
        painter.setBrush(QColor(color));
        painter.drawPolygon(Points{{x - 9, y}, {x - 5, y - 27}, {x + 10, y - 4}});
        painter.setBrush(QColor(dark));
        painter.drawPolygon(Points{{x - 6.5, y - 17}, {x - 5, y - 27}, {x + 1, y - 17.5}});
    };
    // The far ear comes before the head, which covers its base; the near ear is drawn on top
    // afterwards.
    ear(83, -119, shade);
    QPainterPath head(QPointF(54, -106));
    head.cubicTo(56, -126, 78, -130, 90, -118);
    head.cubicTo(98, -110, 108, -106, 122, -101);
    head.cubicTo(124, -97, 122, -94, 118, -94);
    head.cubicTo(102, -90, 88, -84, 74, -86);
    head.cubicTo(60, -88, 53, -96, 54, -106);
    painter.setBrush(QColor(orange));
    painter.drawPath(head);
    QPainterPath cheek(QPointF(126, -100));
    cheek.cubicTo(100, -102, 92, -106, 80, -104);
    cheek.cubicTo(68, -102, 62, -94, 56, -88);
    cheek.lineTo(80, -76);
    cheek.lineTo(126, -90);
    painter.setBrush(QColor(cream));
    painter.drawPath(head & cheek);
    ear(69, -117, orange);
    painter.setBrush(QColor(dark));
    painter.drawEllipse(QPointF(121, -99.5), 4, 3.5);
    painter.drawEllipse(QPointF(89, -109), 2.8, 3.2);
    painter.setBrush(Qt::white);
    painter.drawEllipse(QPointF(90, -110), 0.9, 0.9);
}

} // namespace

void drawFox(QPainter& painter, double time) {
    // The bounce has two periods per step, one for each pair of legs. As `steps` is a whole
    // number, times 0 and 1 give the same pose, and the loop has no jump.
    const double phase = time * steps, bounce = std::cos(4 * M_PI * phase);
    painter.scale(scale, scale);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(20, 50, 20, 70));
    // The shadow is drawn before the painter is moved, so it stays on the ground while its width
    // follows the bounce.
    painter.drawEllipse(QPointF(4, 0), 92 - 3 * bounce, 7);

    painter.translate(0, 2 * bounce);
    // Diagonally opposite legs move together. The legs on the far side are in the shade.
    drawLeg(painter, {50, -56}, phase + 0.5, -1, shade);
    drawLeg(painter, {-40, -58}, phase, 1, shade);
    drawTail(painter, 4 * std::sin(2 * M_PI * phase));
    drawLeg(painter, {-38, -58}, phase + 0.5, 1, orange);
    drawBody(painter);
    drawLeg(painter, {37, -57}, phase, -1, orange);
    // This adds to the body's movement, so the head moves by 3.5 units in each direction instead
    // of 2.
    painter.translate(0, 1.5 * bounce);
    drawHead(painter);
}

} // namespace TestClip
