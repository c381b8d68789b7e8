#pragma once

#include "common/data/conversion_step.h"

#include <QFrame>

#include <optional>

class QPushButton;

namespace Ostrel {

class SettingCollectionWidget;

/// One step in the editor of a conversion, with its name, its buttons, and its settings, which can be
/// expanded. The user can drag steps onto each other to swap them.
class ConversionStepWidget : public QFrame {
    Q_OBJECT

public:
    /// `settings` is null if the step has no settings.
    ConversionStepWidget(const Common::Conversion::Step& step, bool isAvailable,
                         SettingCollectionWidget* settings);

    /// Describes for users what the filter does, in a few words. Empty if the filter isn't part of the
    /// program.
    static QString purposeOf(const Bastra::String& filter);

    const Common::Conversion::Step& step() const { return m_step; }
    bool areSettingsShown() const;
    void showSettings(bool show);

signals:
    /// Emitted when the user changes a setting, or enables or disables the step.
    void sigChanged();
    void sigInsertRequested(bool after);
    void sigRemoveRequested();
    /// Emitted when the user drops another step of the same conversion on this one.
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
    /// Position where the left mouse button was pressed. Reset when a drag starts.
    std::optional<QPoint> m_press;
};

} // namespace Ostrel
