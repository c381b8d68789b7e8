/*
 * Wraps Qt calls for cursors, blocked signals, icons, font-dependent widths, literal texts, save
 * dialogs and file sizes. The two classes undo in the destructor what the constructor did, so
 * their effect ends with the scope. The other functions keep no state between calls.
 * chooseFileToWrite returns only when the user has decided, because it runs the dialog modally.
 */
#include "common/common_qt/qt_helper.h"

#include <QCursor>
#include <QFileDialog>
#include <QFileInfo>
#include <QFontMetrics>
#include <QGuiApplication>
#include <QIcon>
#include <QImageReader>
#include <QLabel>
#include <QTextDocument>

#include <algorithm>

namespace CommonQt {

OverrideCursor::OverrideCursor(Qt::CursorShape shape) {
    QGuiApplication::setOverrideCursor(QCursor(shape));
}

OverrideCursor::~OverrideCursor() {
    QGuiApplication::restoreOverrideCursor();
}

SignalBlocker::SignalBlocker(QObject* object, bool recursive) : m_object(object), m_recursive(recursive) {
    if (object)
        object->blockSignals(true);
    if (recursive)
        blockChildSignals(object, true);
}

// The QPointer is null if the object was deleted in the meantime. Then there is nothing to
// unblock, and blockChildSignals returns at once.
SignalBlocker::~SignalBlocker() {
    if (m_object)
        m_object->blockSignals(false);
    if (m_recursive)
        blockChildSignals(m_object, false);
}

void blockChildSignals(QObject* object, bool block) {
    if (!object)
        return;
    for (QObject* child : object->children()) {
        child->blockSignals(block);
        blockChildSignals(child, block);
    }
}

QPixmap pixmapFromIconFile(const QString& path, int size) {
    QIcon icon;
    QImageReader reader(path);
    reader.setDecideFormatFromContent(true);
    // The reader starts at the first image, so it is read before the first jump.
    do
        icon.addPixmap(QPixmap::fromImage(reader.read()));
    while (reader.jumpToNextImage());
    return icon.pixmap(QSize(size, size), QIcon::Normal, QIcon::On);
}

int widthForFont(int usualWidth) {
    constexpr int usualHeight = 15;
    // Multiplies before dividing to keep the fraction: a width of 100 at a font height of 20 gives
    // 2000 / 15 = 133.
    return usualWidth * std::max(usualHeight, QFontMetrics(QGuiApplication::font()).height()) / usualHeight;
}

QString plainToolTip(const QString& text) {
    return Qt::mightBeRichText(text) ? Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal) : text;
}

QLabel* plainLabel(const QString& text) {
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    return label;
}

QString chooseFileToWrite(QFileDialog& dialog, const QString& extension) {
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    // The dialog doesn't add this to names that contain a dot.
    dialog.setDefaultSuffix(extension);
    // Runs again only if the name lacked the extension and the completed file exists. If the user
    // then accepts the suggested name, it ends with the extension and is returned.
    while (dialog.exec() == QDialog::Accepted) {
        const QString path = dialog.selectedFiles().front();
        if (path.endsWith('.' + extension, Qt::CaseInsensitive))
            return path;
        const QString whole = path + '.' + extension;
        if (!QFileInfo::exists(whole))
            return whole;
        // Open the dialog again with this file, so that it asks whether to replace it.
        dialog.selectFile(whole);
    }
    return {};
}

QString byteSizeText(qint64 bytes, int decimals) {
    if (bytes == 0)
        return "0";
    // For example, 1572864 bytes are 1536 KB, which is too much for the first unit, so one decimal
    // gives "1.5 MB".
    const double kilobytes = static_cast<double>(static_cast<quint64>(bytes)) / 1024;
    const auto in = [&](double unit, const char* text) {
        return QString(text).arg(kilobytes / unit, 0, 'f', decimals);
    };
    if (kilobytes < 1024)
        return in(1, "%1 KB");
    if (kilobytes < 1024.0 * 1024)
        return in(1024, "%1 MB");
    if (kilobytes < 1024.0 * 1024 * 1024)
        return in(1024.0 * 1024, "%1 GB");
    return in(1024.0 * 1024 * 1024, "%1 TB");
}

} // namespace CommonQt
