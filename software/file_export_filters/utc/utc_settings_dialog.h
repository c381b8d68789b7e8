/*
 * Carries the export settings into a dialog and the edited ones back out in the same struct, where
 * both lists appear as indexes that count from 0.
 */
#pragma once

#include <QDialog>
#include <QStringList>

class QCheckBox;
class QComboBox;

class UTCSettingsDialog : public QDialog {
public:
    struct Choices {
        int fileFormat = 0;
        bool frameCount = false;
        bool frameNumbers = false;
        bool microseconds = false;
        int precision = 0;
    };

    UTCSettingsDialog(QWidget* parent, const Choices& choices);
    Choices choices() const;

private:
    QComboBox* m_fileFormat;
    QCheckBox* m_frameCount;
    QCheckBox* m_frameNumbers;
    QCheckBox* m_microseconds;
    QComboBox* m_precision;
};
