#pragma once

#include <QPixmap>
#include <QPointer>
#include <QString>

class QFileDialog;
class QLabel;

/// Small helpers that the program's windows share. GUI thread only.
namespace CommonQt {

/// The mouse cursor of the whole program for as long as it lives; inside another one too.
class OverrideCursor {
public:
    explicit OverrideCursor(Qt::CursorShape shape);
    OverrideCursor(const OverrideCursor&) = delete;
    OverrideCursor& operator=(const OverrideCursor&) = delete;
    ~OverrideCursor();
};

/// Keeps an object, and with `recursive` all that it owns, from emitting signals. At the end
/// they all emit again, even those that were blocked before.
class SignalBlocker {
public:
    explicit SignalBlocker(QObject* object, bool recursive = false);
    SignalBlocker(const SignalBlocker&) = delete;
    SignalBlocker& operator=(const SignalBlocker&) = delete;
    ~SignalBlocker();

private:
    const QPointer<QObject> m_object;
    const bool m_recursive;
};

/// For all below the object, not for itself.
void blockChildSignals(QObject* object, bool block);

/// From an icon file with pictures of several sizes, the one that fits best, never enlarged.
/// Null when the file can't be read.
QPixmap pixmapFromIconFile(const QString& path, int size);

/// Scales the width of a control from the usual font to the desktop's font. Use it for every fixed width,
/// because some people need a large font, and their text would be cut off. Never returns less than
/// `usualWidth`.
int widthForFont(int usualWidth);

/// The tool tip that shows a text as it stands. Tool tips take what looks like HTML for HTML, which reads
/// any file: whatever comes from recordings, cameras, files, the network or people goes through here.
QString plainToolTip(const QString& text);
/// The same for a label, which guesses, too. So does one that a `QFormLayout` makes of a text.
QLabel* plainLabel(const QString& text = {});

/// The path of the file that the user wants to write, empty when they give up. Also a name with a dot gets
/// the extension, "Samsung 1.5 TB". Who chooses a file that exists is asked.
QString chooseFileToWrite(QFileDialog& dialog, const QString& extension);

/// "1.5 MB"; 1 KB has 1024 bytes.
QString byteSizeText(qint64 bytes, int decimals);

} // namespace CommonQt
