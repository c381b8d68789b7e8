/*
 * Edits a file path that the user can set only through the file dialog or the reset button. Both
 * lead to `change`, which ignores the path already shown and otherwise displays and signals the
 * new one. The read-only text field also holds the current value, so there is no separate copy to
 * keep in step.
 */
#include "application/editors/file_widget.h"

#include "application/engine/questions.h"
#include "common/common_qt/qt_helper.h"
#include "interfaces/conversion_filter.h"

#include <QCoreApplication>
#include <QFileDialog>
#include <QLineEdit>
#include <QPointer>
#include <QStandardPaths>

namespace Ostrel {

namespace {

// The filter "Images" with the extension "png" gives "Images (*.png)". If both are missing or
// empty, the result is "All Files (*.*)".
QString filterOf(const Common::Setting::FileType::MetaData& description) {
    const auto text = [](const boost::optional<Bastra::String>& given, const char* otherwise) {
        return QString::fromUtf8(given && !given->empty() ? given->c_str() : otherwise);
    };
    return QString("%1 (*.%2)").arg(text(description.filter, "All Files"), text(description.extension, "*"));
}

} // namespace

FileWidget::FileWidget(const Common::Setting::FileType::MetaData& description, const Bastra::String& path)
    : m_path(add(new QLineEdit)) {
    m_path->setReadOnly(true);
    auto* button = add(new QPushButton("Browse..."));
    button->setToolTip("Browse for a file");
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, [this, filter = filterOf(description)] { browse(filter); });
    addReset(
        [this, defaultPath = QString::fromUtf8(description.defaultValue.c_str())] { change(defaultPath); },
        "Clear filename");
    // Calls `show` rather than `change`, so that the initial path isn't reported as a change.
    show(QString::fromUtf8(path.c_str()));
}

void FileWidget::browse(const QString& filter) {
    const QString path = m_path->text();
    // An empty path or a bare file name has no folder to start from.
    const QString folder = path.contains('/')
                               ? QFileInfo(path).path()
                               : QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    // While the dialog is open, the conversion may change, and this widget may be deleted.
    const QPointer<QObject> alive(this);
    const QString chosen = QFileDialog::getOpenFileName(window(), "Select file", folder, filter);
    if (!alive || chosen.isEmpty())
        return;
    constexpr int maxPathSize = Common::ConversionFilter::SettingValues::textSize - 1;
    // The limit counts UTF-8 bytes, so a path with non-ASCII letters reaches it with fewer
    // characters.
    if (chosen.toUtf8().size() > maxPathSize)
        Questions::instance().warn(
            QCoreApplication::applicationName(),
            QString("\"%1\" can't be used: its path is longer than %2 bytes.").arg(chosen).arg(maxPathSize));
    else
        change(chosen);
}

void FileWidget::change(const QString& path) {
    if (path == m_path->text())
        return;
    show(path);
    emit valueChanged(Bastra::String(path.toStdString()));
}

void FileWidget::show(const QString& path) {
    m_path->setText(path);
    m_path->setToolTip(CommonQt::plainToolTip(path));
    // A path too long for the field then shows its beginning.
    m_path->setCursorPosition(0);
}

} // namespace Ostrel
