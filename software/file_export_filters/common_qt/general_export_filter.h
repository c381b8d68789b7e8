#pragma once

#include "common/data/video_format.h"
#include "interfaces/export_filter.h"
#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <atomic>
#include <vector>

/// Base class of the filters that write images. A filter provides a table with the facts and settings of its
/// format (`Description`), and a function that writes an image to a file (`writeImage`). This class creates
/// the settings dialog from the table, and converts each frame to the pixels that the file needs.
///
/// One object serves all cameras of an export, each on its own thread.
class GeneralExportFilter : public Lumetra::ExportFilter {
public:
    /// The pixels in the file. The setting "Format" contains these numbers.
    enum PixelFormat : int {
        AsItComes = 0,
        Gray8 = 1,
        Color24 = 2,
        Color32 = 3,
        /// Samples shifted up to fill 16 bits.
        Gray16Shifted = 4,
        Gray16 = 5,
        Color48 = 6,
    };

    /// A choice of the setting "Format".
    struct FormatChoice {
        PixelFormat format;
        /// The text in a list of choices.
        const char* name;
        /// The text on the button in the dialog.
        const char* button;
        const char* toolTip = "";
    };
    /// Another setting: a check box, or a number if it has limits.
    struct Option {
        /// Its name in the `ExportSettingsStore`.
        const char* setting;
        /// The name that users see, also in forms other than the filter's own.
        const char* label;
        const char* toolTip = "";
        int minimum = 0;
        int maximum = 0;
    };
    /// Data about a file format. The settings are shown in this order.
    struct Description {
        /// Title of messages and of the dialog.
        const char* title;
        const char* extension;
        int capabilities;
        /// Empty for formats that store frames unchanged.
        std::vector<FormatChoice> formats;
        std::vector<Option> options;

        /// Returns 24-bit color if this is one of the choices, and otherwise the first choice.
        PixelFormat presetFormat() const;
    };

    /// `description` must outlive the filter.
    GeneralExportFilter(const Description& description, Lumetra::GenericFilter* host,
                        const QByteArray& settings);

    const char* fileExtension() const override { return m_description.extension; }
    int capabilities() override { return m_description.capabilities; }

    /// Checks the data type, and applies the current settings to the following files. Filters that keep files
    /// open must call this before they open one, unless they store frames unchanged.
    bool openInstance(QString path, bool oneFilePerFrame, Common::DataTypeHandle dataType,
                      int instance) override;
    /// Converts the frame and passes it to `writeImage`.
    bool writeFrame(QString path, Common::FrameHandle frame, unsigned instance) override;
    bool closeInstance(int) override { return true; }
    unsigned bytesPerFrame(Common::DataTypeHandle dataType) override;

    void saveSettings(QByteArray* block) override { m_settings.save(block); }
    bool hasSettingsDialog() override { return true; }
    bool showSettingsDialog(QWidget* parent) override;
    QList<QString> settingNames() override;
    /// For "Format", `getSetting` and `setSetting` use the index of the choice as the value.
    bool getSetting(QString name, QVariant* value, QList<QString>* choices, QVariant* minimum,
                    QVariant* maximum, QVariant* defaultValue) override;
    bool setSetting(QString name, QVariant value) override;

protected:
    /// The order of the colors in the file: RGB24 or BGR24.
    virtual Common::VideoFormat nativeRgbFormat() const { return Common::VideoFormat::Rgb24; }
    /// Writes a converted frame. On failure, reports the reason and returns false.
    virtual bool writeImage(const QString& path, const Common::FrameHandle& frame, unsigned instance) = 0;
    virtual bool isSupportedFormat(const Common::DataTypeHandle& dataType) const;

    /// Shows an error to the user.
    void reportError(const QString& text) const;

    /// The settings as they were during the last `openInstance`.
    PixelFormat format() const { return m_format; }
    int quality() const { return m_quality; }
    bool compression() const { return m_compression; }

    const ExportSettingsStore& settings() const { return m_settings; }

private:
    Common::FrameHandle convert(const Common::FrameHandle& frame) const;
    /// Returns null if no option has this name.
    const Option* findOption(const QString& name) const;

    const Description& m_description;
    Lumetra::GenericFilter* const m_host;
    ExportSettingsStore m_settings;
    std::atomic<PixelFormat> m_format = AsItComes;
    std::atomic<int> m_quality = 50;
    std::atomic<bool> m_compression = false;
};
