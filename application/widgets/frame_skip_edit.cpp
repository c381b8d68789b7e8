/*
 * Sets up a line edit that starts with the given number and has a validator with the largest `int`
 * as its limit.
 */
#include "application/widgets/frame_skip_edit.h"

#include "common/common_qt/number_up_to.h"
#include "common/common_qt/qt_helper.h"

#include <limits>

namespace Ostrel {

FrameSkipEdit::FrameSkipEdit(int frames) : QLineEdit(QString::number(frames)) {
    setFixedWidth(CommonQt::widthForFont(150));
    // `setValidator` doesn't take ownership, so the field is passed to the validator.
    setValidator(new CommonQt::NumberUpTo(std::numeric_limits<int>::max(), this));
    setToolTip("Number of frames to skip for each frame that is recorded.\n"
               "The purpose of this is to reduce the recorded data rate.\n"
               "Only use this if you cannot control your camera's frame rate.");
}

} // namespace Ostrel
