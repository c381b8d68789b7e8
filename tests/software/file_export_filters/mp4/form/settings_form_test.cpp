/*
 * Operates the settings form of the "mp4" export filter like a user and checks the settings that
 * result. The fixture holds a filter and a form created from it: tests find controls by their
 * labels, change them and read the values back through the filter. A form shows the settings from
 * when it was created, so set() builds a new one after changing a setting directly. Opening
 * another filter shows what has been saved, since it starts from the stored settings.
 */
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/shell/message_boxes.h"
#include "tests/application/engine/running_application.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QStandardItemModel>
#include <QTimer>

#include <dlfcn.h>

using namespace Ostrel;
using namespace testing;

namespace {

const QString h264 = "H.264 (using x264)";

class Mp4SettingsFormTest : public Test {
protected:
    Mp4SettingsFormTest() {
        Questions::install(std::make_unique<MessageBoxes>(nullptr));
        open();
    }
    ~Mp4SettingsFormTest() override { Questions::install(nullptr); }

    static ExportFilterWrapper::Handle openFilter() {
        return boost::make_shared<ExportFilterWrapper>(
            "mp4", Application::modulePath(Application::FileFilter, "mp4", false), theApplication.get(),
            Operation::Export);
    }
    // Replaces filter and form as if the program had been started again. The old form outlives its
    // filter for a moment, which the form must allow.
    void open() {
        filter.reset();
        filter = openFilter();
        form.reset(filter->createSettingsWidget());
    }

    QVariant setting(const QString& name) const {
        QVariant value;
        QList<QString> choices;
        EXPECT_TRUE(filter->filter()->getSetting(name, &value, &choices, nullptr, nullptr, nullptr));
        return value;
    }
    void set(const QString& name, const QVariant& value) {
        filter->filter()->setSetting(name, value);
        form.reset(filter->createSettingsWidget());
    }

    /// Returns the control next to the label with this text, or the control that has this text itself.
    template <typename Control>
    static Control& control(const QWidget& parent, const QString& text) {
        // Rows without a label have no item in the label column and are skipped. The other items
        // there must be QLabels, because the cast isn't checked.
        for (QFormLayout* layout : parent.findChildren<QFormLayout*>())
            for (int row = 0; row < layout->rowCount(); ++row)
                if (QLayoutItem* const item = layout->itemAt(row, QFormLayout::LabelRole);
                    item && static_cast<QLabel*>(item->widget())->text() == text) {
                    QWidget* field = layout->itemAt(row, QFormLayout::FieldRole)->widget();
                    auto* found = qobject_cast<Control*>(field);
                    // The field is either the control itself or a widget that contains it, for
                    // example together with other controls.
                    return found ? *found : *field->findChild<Control*>();
                }
        // Buttons and check boxes carry their own text. Reading it as a property lets this compile
        // for controls that have no text() method.
        for (Control* button : parent.findChildren<Control*>())
            if (button->property("text").toString() == text)
                return *button;
        throw std::runtime_error("no control " + text.toStdString());
    }
    QComboBox& list(const QString& label) const { return control<QComboBox>(*form, label); }

    /// Selects an entry as the user does.
    static void choose(QComboBox& list, const QString& text) {
        list.setCurrentText(text);
        // Qt emits this signal only for actions of the user, not when the program changes the
        // entry, so the form wouldn't notice the choice without it.
        emit list.activated(list.currentIndex());
    }
    void choose(const QString& label, const QString& text) const { choose(list(label), text); }

    QStringList shownTexts() const {
        QStringList texts;
        // The form is never shown on screen, so isVisible() would be false for all labels. Word
        // wrap tells messages from the short labels of the fields.
        for (const QLabel* label : form->findChildren<QLabel*>())
            if (label->isVisibleTo(form.get()) && label->wordWrap())
                texts << label->text();
        return texts;
    }

    // Comes first, so that it exists before the filter and the widgets and is destroyed after
    // them.
    const RunningApplication application;
    ExportFilterWrapper::Handle filter;
    std::unique_ptr<QWidget> form;
};

TEST_F(Mp4SettingsFormTest, EnablesOnlyTheOptionsOfTheSelectedCodec) {
    // Lists what is enabled in a fixed order, which the expectations below depend on.
    const auto enabled = [this] {
        QStringList labels;
        for (const char* label : {"SMPTE VC3 Profile", "Pixel Format", "Speed", "Profile", "Encoder Level"})
            if (list(label).isEnabled())
                labels << label;
        if (control<QSlider>(*form, "Quality").isEnabled())
            labels << "Quality";
        if (control<QSpinBox>(*form, "Bit Rates (kbps)").isEnabled())
            labels << "Bit Rates";
        if (control<QCheckBox>(*form, "Use Group of Pictures").isEnabled())
            labels << "Groups";
        return labels;
    };
    // A new form starts with MPEG-4, which can only be controlled by its bit rate.
    EXPECT_THAT(enabled(), ElementsAre("Bit Rates"));
    EXPECT_EQ(setting("Use Bitrate to Set Quality"), true) << "MPEG-4 has no other way";
    // So the user hasn't chosen it for other codecs.
    choose("Compression", h264);
    EXPECT_THAT(enabled(), ElementsAre("Speed", "Profile", "Encoder Level", "Quality", "Groups"));
    EXPECT_EQ(setting("Use Bitrate to Set Quality"), false);
    // This time the user asks for the bit rate, so the choice must survive the detour through
    // MPEG-4 below.
    control<QRadioButton>(*form, "Quality: Set Bit Rate").click();
    EXPECT_THAT(enabled(), ElementsAre("Speed", "Profile", "Encoder Level", "Bit Rates", "Groups"));
    choose("Compression", "MPEG-4");
    EXPECT_THAT(enabled(), ElementsAre("Bit Rates"));
    choose("Compression", h264);
    EXPECT_EQ(setting("Use Bitrate to Set Quality"), true);
}

TEST_F(Mp4SettingsFormTest, UpdatesTheSettingOfEachField) {
    control<QDoubleSpinBox>(*form, "Frame Rate").setValue(29.97);
    choose("Compression", h264);
    control<QSlider>(*form, "Quality").setValue(23);
    choose("Speed", "Not Specified");
    choose("Profile", "main");
    choose("Encoder Level", "4.1");
    EXPECT_EQ(setting("Frame Rate"), 29.97);
    EXPECT_EQ(setting("Compression Codec"), h264);
    EXPECT_EQ(setting("Compression Quality"), 23);
    // "Not Specified" is stored in a switch of its own, not as a speed. Choosing a real profile
    // turns on the matching switch and also stores the name.
    EXPECT_EQ(setting("Set Compression Speed"), false);
    EXPECT_EQ(setting("Set Compression Profile"), true);
    EXPECT_EQ(setting("Compression Profile"), "main");
    EXPECT_EQ(setting("Encoder Level"), "4.1");

    // A new form for the same filter must translate the settings back into the same entries.
    form.reset(filter->createSettingsWidget());
    EXPECT_EQ(list("Compression").currentText(), h264);
    EXPECT_EQ(list("Speed").currentText(), "Not Specified");
    control<QPushButton>(*form, "Defaults").click();
    EXPECT_EQ(setting("Frame Rate"), 30.0);
    EXPECT_EQ(setting("Compression Codec"), "MPEG-4");
    EXPECT_EQ(setting("Compression Quality"), 15);
    // The default speed comes back although "Not Specified" was chosen before.
    EXPECT_EQ(setting("Compression Speed"), "veryfast");
    EXPECT_EQ(setting("Encoder Level"), "Auto");
}

TEST_F(Mp4SettingsFormTest, SavesEachChangeImmediately) {
    choose("Compression", h264);
    // The change must be saved however the program ends.
    const ExportFilterWrapper::Handle running = std::exchange(filter, openFilter());
    EXPECT_EQ(setting("Compression Codec"), h264);
}

TEST_F(Mp4SettingsFormTest, ReplacesUnavailableCodecsWithTheDefault) {
    for (const char* stored : {"No Compression", "h.264"}) {
        set("Compression Codec", stored);
        EXPECT_EQ(list("Compression").currentText(), "MPEG-4");
        // Creating the form is enough to correct the setting; the user doesn't have to touch the
        // list. Otherwise the form would show one codec and the export would use another.
        EXPECT_EQ(setting("Compression Codec"), "MPEG-4");
    }
    // QComboBox uses this model unless it is given another one. Only its items tell whether an
    // entry can be selected.
    const auto& codecs = static_cast<QStandardItemModel&>(*list("Compression").model());
    QStringList disabled;
    for (int i = 0; i < codecs.rowCount(); ++i)
        if (!codecs.item(i)->isEnabled())
            disabled << codecs.item(i)->text();
    EXPECT_THAT(disabled, ElementsAre("No Compression", "FFV1", "SMPTE VC-3"));
}

/// The results depend on the computer. Each of them is a sentence for the user.
TEST_F(Mp4SettingsFormTest, ShowsWhetherHardwareEncodingIsAvailable) {
    const std::string library =
        QCoreApplication::applicationDirPath().toStdString() + "/FileFilters/../libqvmisb.so";
    EXPECT_THAT(shownTexts(), IsEmpty());
    // With RTLD_NOLOAD, dlopen() loads nothing and returns a handle only if the library is already
    // in the process. So this shows that creating the form doesn't load it, and the same call
    // below shows that choosing the codec does.
    EXPECT_FALSE(dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD)) << "only who asks needs it";
    choose("Compression", "H.264 (using Intel Quick Sync)");
    EXPECT_TRUE(dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD));
    EXPECT_THAT(
        shownTexts(),
        ElementsAre(AnyOf("Quick Sync hardware detected",
                          "No Quick Sync hardware detected: select a different compression method.")));
    choose("Compression", "H.265 (using NVIDIA)");
    // The third message is only known in part. It is converted because HasSubstr() works on
    // standard strings.
    EXPECT_THAT(shownTexts(),
                ElementsAre(AnyOf("NVIDIA drivers and NVENC support detected.", "No NVIDIA GPU detected.",
                                  testing::ResultOf([](const QString& text) { return text.toStdString(); },
                                                    HasSubstr("H265/HEVC (NVENC)")))));
    choose("Compression", h264);
    EXPECT_THAT(shownTexts(), IsEmpty());
}

TEST_F(Mp4SettingsFormTest, CancelKeepsTheOldSettings) {
    const auto configure = [this](const QString& codec, const char* button) {
        // configure() blocks until the dialog is closed, so the clicks are queued beforehand and
        // run in the event loop of the dialog. The captured references stay valid, because
        // configure() returns only after the click.
        QTimer::singleShot(0, [&] {
            QWidget& dialog = *QApplication::activeModalWidget();
            EXPECT_EQ(dialog.windowTitle(), "MPEG-4 Settings");
            choose(control<QComboBox>(dialog, "Compression"), codec);
            control<QPushButton>(dialog, button).click();
        });
        return filter->configure(nullptr);
    };
    EXPECT_TRUE(configure(h264, "OK"));
    // Changes in the form are saved at once, so Cancel has to put the old codec back, both in this
    // filter and in the stored settings. Opening the filter again checks the latter.
    EXPECT_FALSE(configure("H.265 (using NVIDIA)", "Cancel"));
    EXPECT_EQ(setting("Compression Codec"), h264);
    open();
    EXPECT_EQ(setting("Compression Codec"), h264);
}

TEST_F(Mp4SettingsFormTest, RemainsUsableAfterItsFilterIsDestroyed) {
    // The form stays open without the filter that created it. There is nothing to compare: the
    // choice just has to work without a crash.
    filter.reset();
    choose("Compression", h264);
}

} // namespace
