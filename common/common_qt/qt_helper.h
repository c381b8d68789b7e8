#pragma once

#include <QPixmap>
#include <QPointer>
#include <QString>

class QFileDialog;
class QLabel;

/// Small helper functions and classes for the program's windows. GUI thread only.
namespace CommonQt {

/// Changes the mouse cursor of the entire program while this object exists. Objects can be nested.
class OverrideCursor {
public:
    explicit OverrideCursor(Qt::CursorShape shape);
    OverrideCursor(const OverrideCursor&) = delete;
    OverrideCursor& operator=(const OverrideCursor&) = delete;
    ~OverrideCursor();
};

/// Blocks the signals of an object and, if `recursive` is true, of all its children. The destructor unblocks
/// all of them, even those that were blocked before.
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

/// Affects all children of the object, direct and indirect, but not the object itself.
void blockChildSignals(QObject* object, bool block);

/// Returns the image that fits best from an icon file with several sizes. Images are never enlarged. Null if
/// the file can't be read.
QPixmap pixmapFromIconFile(const QString& path, int size);

/// Scales the width of a control from the usual font to the desktop's font. Use it for every fixed width,
/// because some people need a large font, and their text would be cut off. Never returns less than
/// `usualWidth`.
int widthForFont(int usualWidth);

/// Returns a tool tip that shows `text` literally. Qt interprets texts that look like HTML, and HTML can read
/// any file. So use this function for all texts that come from recordings, cameras, files, the network or
/// users.
QString plainToolTip(const QString& text);
/// Creates a label that shows `text` literally. Other labels interpret HTML, too, including those that
/// `QFormLayout` creates from a text.
QLabel* plainLabel(const QString& text = {});

/// Lets the user choose a file to write. Returns its path, or an empty string if the user cancels. The
/// extension is added even if the name contains a dot, as in "Samsung 1.5 TB". If the file exists, the user
/// is asked whether to replace it.
QString chooseFileToWrite(QFileDialog& dialog, const QString& extension);

/// Returns a text such as "1.5 MB". 1 KB is 1024 bytes.
QString byteSizeText(qint64 bytes, int decimals);

} // namespace CommonQt
