/*
 * Builds the settings menu of one camera view from the settings it has at construction. Two
 * helpers create the entries, one for settings with several values and one for on/off settings.
 * Both take a pointer to a member of the settings, which serves twice: to read the current value
 * for the check mark and, on a click, to write the new one through `CameraView::set`, which
 * applies and saves it. The display mode at construction decides which entries exist, so a menu
 * that is kept across a mode change still has the entries of the old mode. The background color
 * and "Apply to All" only emit signals.
 */
#include "application/cameras/camera_settings_menu.h"

#include "application/cameras/camera_view.h"
#include "application/widgets/load_icon.h"

#include <QActionGroup>

#include <vector>

namespace Ostrel {

namespace {

using Settings = CameraViewSettings;

// One entry of a submenu. `icon` is relative to ":/images/", so "icons/image.ico" becomes
// ":/images/icons/image.ico".
struct Choice {
    unsigned value;
    const char* text;
    const char* icon;
};

/// Adds a submenu for a setting with several choices. The submenu has the icon of the current choice.
QMenu* addChoices(QMenu& menu, const QString& title, CameraView& view, unsigned Settings::*field,
                  const std::vector<Choice>& choices) {
    QMenu* const submenu = menu.addMenu(title);
    // An action group is exclusive by default, so checking one choice unchecks the others.
    auto* const group = new QActionGroup(submenu);
    for (const Choice& choice : choices) {
        const QIcon icon(QString(":/images/") + choice.icon);
        // `value` is copied, because the list of choices is gone by the time the user clicks.
        // `view` is also the receiver, so the connection ends with it.
        QAction* const action = submenu->addAction(
            icon, choice.text, &view, [&view, field, value = choice.value] { view.set(field, value); });
        action->setCheckable(true);
        group->addAction(action);
        // If the stored value matches none of the choices, no entry is checked and the submenu has
        // no icon.
        if (view.settings().*field == choice.value) {
            action->setChecked(true);
            submenu->setIcon(icon);
        }
    }
    return submenu;
}

QAction* addSwitch(QMenu& menu, const QString& text, CameraView& view, bool Settings::*field) {
    QAction* const action = menu.addAction(text, &view, [&view, field](bool on) { view.set(field, on); });
    action->setCheckable(true);
    // `setChecked` doesn't emit `triggered`, so setting the initial state doesn't write the
    // setting back.
    action->setChecked(view.settings().*field);
    return action;
}

void addAttributes(QMenu& menu, CameraView& view) {
    // A row without text stands for a separator, and its null `field` is never used.
    static constexpr struct {
        const char* text;
        bool Settings::*field;
    } switches[] = {
        {"Status bars (Esc to show)", &Settings::statusBars},
        {nullptr, nullptr},
        {"Zoom/fit buttons", &Settings::zoomButtons},
        {"Navigation buttons", &Settings::navigationButtons},
        {nullptr, nullptr},
        {"Record Resolution", &Settings::recordResolution},
        {"Camera Frame Rate", &Settings::showCameraRate},
        {"Display Frame Rate", &Settings::showDisplayRate},
        {"Video Format", &Settings::videoFormat},
        {"Pixel Bit Depth", &Settings::bitDepth},
        {"Timestamp", &Settings::timestamp},
        {"Mouse position", &Settings::mousePosition},
        {"Frame count", &Settings::frameCount},
        {"Frame position", &Settings::framePosition},
    };
    QMenu* const submenu = menu.addMenu(loadIcon("field.ico"), "Attributes / Buttons");
    for (const auto& [text, field] : switches) {
        if (text)
            addSwitch(*submenu, text, view, field);
        else
            submenu->addSeparator();
    }
}

} // namespace

CameraSettingsMenu::CameraSettingsMenu(CameraView& view) {
    QMenu* const modes = addChoices(*this, "Display Mode", view, &Settings::displayMode,
                                    {{Settings::Image, "View images", "icons/image.ico"},
                                     {Settings::PixelValues, "View pixel values", "icons/pixel_values.ico"},
                                     {Settings::Histogram, "View histogram", "icons/histogram.ico"},
                                     {Settings::Waterfall, "View waterfall", "icons/waterfall.ico"}});
    modes->addSeparator();
    // This has no effect in histogram mode, because `CameraView::setSettings` turns the secondary
    // viewer off there.
    addSwitch(*modes, "View histogram (secondary viewer)", view, &Settings::secondaryViewer)
        ->setEnabled(view.settings().displayMode != Settings::Histogram);
    addAttributes(*this, view);
    addSeparator();
    if (view.settings().displayMode == Settings::Image) {
        addChoices(*this, "Cursor Mode", view, &Settings::cursorMode,
                   {{Settings::Scroll, "Scroll Mode\tCtrl+U", "graphics/openhand.png"},
                    {Settings::ZoomSelect, "Zoom select mode\tCtrl+I", "graphics/arrow.png"}});
        // The part after the tab is only displayed in the shortcut column. It doesn't register a
        // shortcut.
        addAction(loadIcon("background_color.ico"), "Image Background Color\tCtrl+B", this,
                  &CameraSettingsMenu::sigBackgroundColor);
    } else if (view.settings().displayMode == Settings::PixelValues) {
        addChoices(*this, "Base", view, &Settings::pixelBase,
                   {{2, "Binary (2)", "icons/binary.ico"},
                    {10, "Decimal (10)", "icons/decimal.ico"},
                    {16, "Hexadecimal (16)", "icons/hexadecimal.ico"}});
        addChoices(*this, "Text Size", view, &Settings::pixelTextSize,
                   {{0, "Small Text", "icons/small_text.ico"},
                    {1, "Medium Text", "icons/medium_text.ico"},
                    {2, "Large Text", "icons/large_text.ico"}});
        addSwitch(*this, "Draw image under pixel values", view, &Settings::imageUnderlay);
    }
    // Histogram and waterfall have no entries of their own, so two separators meet here. By
    // default, `QMenu` shows them as one.
    addSeparator();
    addAction(loadIcon("apply_all.ico"), "Apply to All", this, &CameraSettingsMenu::sigApplyToAll);
}

} // namespace Ostrel
