#pragma once

#include <QDialog>

class QLineEdit;

class VLSettingsDialog : public QDialog {
public:
    VLSettingsDialog(QWidget* parent, int cacheSize, int writeSize);

    // These return 0 if the text isn't a number.
    int cacheSize() const;
    int writeSize() const;

private:
    QLineEdit* m_cacheSize;
    QLineEdit* m_writeSize;
};
