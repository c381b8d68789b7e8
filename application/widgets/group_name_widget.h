#pragma once

#include <QWidget>

class QLabel;

namespace Ostrel {

/// The title of a list of cameras.
class GroupNameWidget : public QWidget {
public:
    explicit GroupNameWidget(int height);

    QString text() const;
    void setText(const QString& text);

private:
    QLabel* m_name;
};

} // namespace Ostrel
