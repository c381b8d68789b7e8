/*
 * Creates the tab with the choice of automatic window tiling. The position of a choice in the
 * table is at once its button id, its Tiling value and the stored setting. A click stores the
 * choice and, unless it is None, also tiles the windows right away.
 */
#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"
#include "application/settings/window_actions.h"

#include <QButtonGroup>
#include <QFormLayout>
#include <QGroupBox>
#include <QRadioButton>

namespace Ostrel {

QWidget* makeWindowsSettings(SettingsControls& controls, const WindowActions& actions) {
    using Settings = Application::Settings;
    /// The values are the positions in `choices`, and are stored in the setting.
    enum Tiling : int { None, PrimaryMonitor, AllMonitors };
    constexpr const char* choices[][2] = {
        {"None", "Do not automatically tile windows"},
        {"Primary Monitor", "Automatically tile windows on the primary monitor"},
        {"All Monitors", "Automatically tile windows on all monitors"},
    };

    auto* group = new QGroupBox("Automatic Window Tiling");
    group->setToolTip("Indicate if new windows should be automatically tiled");
    auto* row = new QHBoxLayout(group);
    auto* buttons = new QButtonGroup(group);
    for (const auto& [text, toolTip] : choices) {
        auto* button = new QRadioButton(text);
        button->setToolTip(toolTip);
        // The number of buttons added so far is the next id, giving 0, 1 and 2 as in Tiling.
        buttons->addButton(button, int(buttons->buttons().size()));
        row->addWidget(button);
    }
    row->addStretch();

    QObject::connect(&controls, &SettingsControls::sigLoad, buttons, [=](const Settings& settings) {
        // A stored value without a button gives null, and the selection then stays as it is.
        if (QAbstractButton* button = buttons->button(int(settings.AutoTileWindows)))
            button->setChecked(true);
    });
    // idClicked comes from clicks and not from setChecked, so loading the settings doesn't tile
    // any windows. The tiling function is captured by value, so the handler doesn't depend on how
    // long `actions` exists.
    QObject::connect(
        buttons, &QButtonGroup::idClicked, &controls, [&controls, tile = actions.tileWindows](int tiling) {
            controls.change([&](Settings& settings) { settings.AutoTileWindows = unsigned(tiling); });
            if (tiling != None)
                tile(tiling == AllMonitors);
        });

    auto* tab = new QWidget;
    auto* form = new QFormLayout(tab);
    form->setFormAlignment(Qt::AlignTop);
    form->addRow(group);
    return tab;
}

} // namespace Ostrel
