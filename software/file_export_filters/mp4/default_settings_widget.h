#pragma once

#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <QWidget>

#include <memory>

class QButtonGroup;
class QCheckBox;
class QComboBox;
class QDoubleSpinBox;
class QFormLayout;
class QGroupBox;
class QLabel;
class QRadioButton;
class QSlider;
class QSpinBox;

namespace Lumetra {

/// The form with the settings for the MP4 format. The user's changes are stored immediately. Settings that a
/// codec doesn't have are disabled. The form may outlive its filter.
class DefaultSettingsWidget : public QWidget {
    Q_OBJECT

public:
    DefaultSettingsWidget(QWidget* parent, const QString& title,
                          std::shared_ptr<ExportSettingsStore> settings, bool serverHosted);

public slots:
    void onActivated_Codec();
    void onStateChanged_BitRateSetsQuality(int);
    void onValueChanged_Quality(int value);
    void onClicked_Defaults();
    void updateSettings();

private:
    /// An icon and a text about the hardware. They are only determined when a codec needs them.
    struct Status {
        QWidget* row;
        QLabel* icon;
        QLabel* text;
    };

    QWidget* makeQualityRow();
    QWidget* makeBitRateRow();
    QGroupBox* makeCompressionGroup();
    Status makeStatus(const QString& toolTip);
    void connectControls();

    void updateControlStates();
    void updateQuickSyncStatus();
    void updateNvidiaStatus();

    QVariant stored(const char* setting) const { return m_settings->value(setting); }
    QVariant defaultOf(const char* setting) const;

    const std::shared_ptr<ExportSettingsStore> m_settings;
    const bool m_serverHosted;
    /// True if the user has chosen a bit rate instead of a quality, for codecs that support both.
    bool m_choseBitRate;

    QDoubleSpinBox* m_frameRate;
    QComboBox* m_codec;
    QComboBox* m_vc3Profile;
    QComboBox* m_pixelFormat;
    Status m_quickSync, m_nvidia;
    QGroupBox* m_compression;
    QRadioButton* m_useQuality;
    QRadioButton* m_useBitRate;
    QWidget* m_qualityRow;
    QSlider* m_quality;
    QLabel* m_qualityValue;
    QSpinBox* m_targetBitRate;
    QSpinBox* m_maximumBitRate;
    QCheckBox* m_useGroups;
    QComboBox* m_speed;
    QComboBox* m_profile;
    QComboBox* m_level;
};

} // namespace Lumetra
