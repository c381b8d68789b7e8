/*
 * Lets the user choose where exported files go and whether each camera gets its own sub-folder.
 * The chosen path has no variable of its own: it lives in the read-only text field in the
 * platform's notation, and path() converts it back to forward slashes. Browse and Default both go
 * through choose(), which reports a change, while apply() fills the same controls silently.
 */
#include "application/export/export_folder.h"

#include "application/engine/questions.h"
#include "application/engine/recording/destination_check.h"
#include "application/widgets/show_folder.h"
#include "common/common_qt/qt_helper.h"

#include <QCheckBox>
#include <QDir>
#include <QLineEdit>
#include <QPushButton>
#include <QSignalBlocker>
#include <QVBoxLayout>

namespace Ostrel {

ExportFolder::ExportFolder(const Application::ExportSettings& settings)
    : QGroupBox("Destination Folder"),
      m_path(new QLineEdit),
      m_cameraFolders(new QCheckBox("Camera sub-folders")) {
    setToolTip("Set the destination folder");
    m_path->setReadOnly(true);
    apply(settings);
    m_cameraFolders->setToolTip("Check this box to create a sub-folder for each exported camera in either "
                                "the destination folder or in each recording sub-folder");

    auto* buttons = new QHBoxLayout;
    const auto add = [&](const QString& text, const QString& toolTip, const auto& slot) {
        auto* button = new QPushButton(text);
        button->setToolTip(toolTip);
        connect(button, &QPushButton::clicked, this, slot);
        buttons->addWidget(button);
        return button;
    };
    m_browse = add("Browse/New...", "Browse for the destination folder or create a new folder",
                   [this] { browse(); });
    m_default = add("Default", "Set the destination folder to the default export folder",
                    [this] { choose(Application::directory(Application::Export)); });
    add("Open", "Open the selected destination folder", [this] { open(); });

    auto* layout = new QVBoxLayout(this);
    layout->setAlignment(Qt::AlignTop);
    layout->addWidget(m_path);
    layout->addLayout(buttons);
    layout->addWidget(m_cameraFolders);
    connect(m_cameraFolders, &QCheckBox::toggled, this, &ExportFolder::sigChanged);
}

void ExportFolder::apply(const Application::ExportSettings& settings) {
    // The check box still emits toggled() below, but that is forwarded to this group's sigChanged,
    // which is blocked. So settings that are merely shown aren't reported as a change by the user.
    const QSignalBlocker blocker(this);
    // Settings without a folder show the default export folder, so path() then returns that folder
    // and not an empty string.
    setPath(settings.Folder.isEmpty() ? Application::directory(Application::Export) : settings.Folder);
    m_cameraFolders->setChecked(settings.CreateCameraFolders);
}

QString ExportFolder::path() const {
    return QDir::fromNativeSeparators(m_path->text());
}

bool ExportFolder::hasCameraFolders() const {
    return m_cameraFolders->isChecked();
}

void ExportFolder::setIdle(bool idle) {
    for (QWidget* control : std::initializer_list<QWidget*>{m_path, m_cameraFolders, m_browse, m_default})
        control->setEnabled(idle);
}

void ExportFolder::setPath(const QString& path) {
    m_path->setText(QDir::toNativeSeparators(path));
    m_path->setToolTip(CommonQt::plainToolTip(m_path->text()));
    // Shows the beginning of a path that is too long for the field, instead of its end.
    m_path->setCursorPosition(0);
}

void ExportFolder::browse() {
    const QString chosen = Questions::instance().chooseFolder("Select Export Folder", path());
    // An empty answer keeps the current folder and emits nothing.
    if (!chosen.isEmpty())
        choose(chosen);
}

void ExportFolder::choose(const QString& path) {
    // Only folders picked with Browse or Default pass through here. Folders from settings go
    // straight to setPath().
    DestinationCheck::acceptDrive(path);
    setPath(path);
    emit sigChanged();
}

void ExportFolder::open() {
    showFolder(path());
}

} // namespace Ostrel
