#pragma once

#include <QLineEdit>

namespace Ostrel {

/// How many frames a camera leaves out for each one that is recorded.
class FrameSkipEdit : public QLineEdit {
public:
    explicit FrameSkipEdit(int frames = 0);
};

} // namespace Ostrel
