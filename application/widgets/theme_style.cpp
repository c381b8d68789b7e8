/*
 * Adapts Qt's Fusion style. Standard icons are looked up in one table, which `standardIcon` and
 * `standardPixmap` share, and anything that isn't in the table is left to Fusion. The titles of
 * group boxes get some extra width.
 */
#include "application/widgets/theme_style.h"

#include <QStyleOptionComplex>

#include <algorithm>

namespace Ostrel {

namespace {

// File names have no folder or extension, because `standardIcon` adds both. Several icons can
// share a file, as OK and Yes do, but each icon should be listed once, since the first match is
// used.
constexpr struct {
    QStyle::StandardPixmap icon;
    const char* file;
} themeIcons[] = {
    {QStyle::SP_MessageBoxInformation, "dialog_information"},
    {QStyle::SP_MessageBoxWarning, "dialog_warning"},
    {QStyle::SP_MessageBoxCritical, "dialog_error"},
    {QStyle::SP_MessageBoxQuestion, "dialog_question"},
    {QStyle::SP_DialogOkButton, "dialog_ok"},
    {QStyle::SP_DialogYesButton, "dialog_ok"},
    {QStyle::SP_DialogApplyButton, "apply_all"},
    {QStyle::SP_DialogCancelButton, "dialog_cancel"},
    {QStyle::SP_DialogNoButton, "dialog_cancel"},
    {QStyle::SP_DialogCloseButton, "dialog_close"},
    {QStyle::SP_DialogSaveButton, "dialog_save"},
    {QStyle::SP_DialogOpenButton, "open_recording"},
    {QStyle::SP_DialogDiscardButton, "delete_recording"},
    {QStyle::SP_DialogResetButton, "clear_selection"},
    {QStyle::SP_DialogHelpButton, "help"},
    {QStyle::SP_DirIcon, "folder"},
    {QStyle::SP_DirClosedIcon, "folder"},
    {QStyle::SP_DirOpenIcon, "open_recording_folder"},
    {QStyle::SP_FileDialogNewFolder, "new_folder"},
    {QStyle::SP_FileDialogToParent, "up_arrow"},
};

} // namespace

ThemeStyle::ThemeStyle() : QProxyStyle("Fusion") {}

QIcon ThemeStyle::standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const {
    const auto found = std::ranges::find(themeIcons, icon, [](const auto& known) { return known.icon; });
    if (found == std::end(themeIcons))
        return QProxyStyle::standardIcon(icon, option, widget);
    // For example, `SP_DirIcon` is loaded from ":/images/icons/folder.ico".
    return QIcon(QStringLiteral(":/images/icons/%1.ico").arg(found->file));
}

QPixmap ThemeStyle::standardPixmap(StandardPixmap icon, const QStyleOption* option,
                                   const QWidget* widget) const {
    // Icons outside the table must not take the path through `standardIcon`, so that they keep
    // Fusion's own pixmap. Known icons are returned in the size of a message box icon, whichever
    // icon is requested.
    const bool isKnown =
        std::ranges::count(themeIcons, icon, [](const auto& known) { return known.icon; }) > 0;
    return isKnown ? standardIcon(icon, option, widget).pixmap(pixelMetric(PM_MessageBoxIconSize))
                   : QProxyStyle::standardPixmap(icon, option, widget);
}

// Changes only the rectangle of a group box's title, by the average width of one character. All
// other parts keep Fusion's geometry.
QRect ThemeStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                                 const QWidget* widget) const {
    QRect rect = QProxyStyle::subControlRect(control, option, part, widget);
    // Qt measures a group's title a little too short for some fonts, such as Plasma's.
    if (control == CC_GroupBox && part == SC_GroupBoxLabel)
        rect.setWidth(rect.width() + option->fontMetrics.averageCharWidth());
    return rect;
}

} // namespace Ostrel
