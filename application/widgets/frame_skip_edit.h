#pragma once

#include <QLineEdit>

namespace Ostrel {

/// A field for the number of frames that a camera skips for each frame that is recorded.
class FrameSkipEdit : public QLineEdit {
public:
    explicit FrameSkipEdit(int frames = 0);
};

} // namespace Ostrel
