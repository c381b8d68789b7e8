#pragma once

#include "common/data/conversion_step.h"

#include <QFrame>

#include <optional>

class QPushButton;

namespace Ostrel {

class SettingCollectionWidget;

/// One step's row in the editor of a conversion: its name, its buttons, and its settings, which
/// a button shows. Rows are dragged onto each other.
class ConversionStepWidget : public QFrame {
    Q_OBJECT

public:
    /// The editor of its settings is null for a step without any.
    ConversionStepWidget(const Common::Conversion::Step& step, bool isAvailable,
                         SettingCollectionWidget* settings);

    /// What the filter does, in a few words for users; empty for one that didn't come with the program.
    static QString purposeOf(const Bastra::String& filter);

    const Common::Conversion::Step& step() const { return m_step; }
    bool areSettingsShown() const;
    void showSettings(bool show);

signals:
    /// The user has changed a setting, or has switched the step on or off.
    void sigChanged();
    void sigInsertRequested(bool after);
    void sigRemoveRequested();
    /// Another row of the same conversion was dropped on this one.
    void sigDropped(Ostrel::ConversionStepWidget* row);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    void change(const Common::Setting::Name& name, const Common::Setting::Value& value);

    Common::Conversion::Step m_step;
    SettingCollectionWidget* const m_settings;
    QPushButton* m_settingsButton = nullptr;
    /// Where the left mouse button went down, until a drag begins.
    std::optional<QPoint> m_press;
};

} // namespace Ostrel
