#pragma once

#include <QDialog>

class QLineEdit;

class VLSettingsDialog : public QDialog {
public:
    VLSettingsDialog(QWidget* parent, int cacheSize, int writeSize);

    // 0 for what is no number.
    int cacheSize() const;
    int writeSize() const;

private:
    QLineEdit* m_cacheSize;
    QLineEdit* m_writeSize;
};
