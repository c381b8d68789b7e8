/*
 * Operates the modal settings dialog of several export filters and compares the settings, as
 * hexadecimal text, before and after. Each filter gets the same clicks twice: ended with Cancel
 * they must leave the settings alone, ended with OK they must give the expected bytes. The last
 * click has to close the dialog, because the call that shows it returns only then.
 */
#include "tests/software/file_export_filters/export_filter_test.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QTimer>

namespace {

class SettingsDialog : public ExportFilterTest {
protected:
    static void SetUpTestSuite() {
        static int count = 1;
        // QApplication keeps references to the count and the arguments, so both must live as long
        // as it does.
        static char name[] = "test", *arguments[] = {name, nullptr};
        application = std::make_unique<QApplication>(count, arguments);
    }
    static void TearDownTestSuite() { application.reset(); }

    /// Clicks the buttons with these texts, one after the other, and picks the last entry of the first list.
    static bool edit(Lumetra::ExportFilter& filter, const QStringList& clicks) {
        // The timer fires in the event loop of the dialog opened below. That call blocks, so the
        // captured references stay valid.
        QTimer::singleShot(0, [&] {
            QWidget* dialog = QApplication::activeModalWidget();
            if (auto* list = dialog->findChild<QComboBox*>())
                list->setCurrentIndex(list->count() - 1);
            for (const QString& text : clicks)
                for (auto* button : dialog->findChildren<QAbstractButton*>())
                    if (button->text().remove('&') == text)
                        button->click();
        });
        return filter.showSettingsDialog(nullptr);
    }
    static QByteArray settings(Lumetra::ExportFilter& filter) {
        QByteArray block;
        filter.saveSettings(&block);
        return block.toHex();
    }

    static inline std::unique_ptr<QApplication> application;
};

TEST_F(SettingsDialog, SavesChangesOnlyWhenAccepted) {
    const struct {
        const char* module;
        QStringList clicks;
        // In the utc row, 0000000c 0001 is followed by the format 00000005, four switches of one
        // byte, of which the third (01) is for microseconds, and the precision 00000000.
        const char* changed;
    } cases[] = {
        {"raw", {"Include Timestamps"}, "0000000c0001000000020000003200000100"},
        {"bitmap", {"8-Bit Grayscale", "Invert"}, "0000000c0001000000010000003200000001"},
        {"tiff", {"16-Bit Grayscale (Preserved)", "LZW Compression"}, "0000000c0001000000050000003201000000"},
        {"jpeg", {"8-Bit Grayscale"}, "0000000c0001000000010000003200000000"},
        {"utc", {"Include Microseconds"}, "0000000c0001000000050000010000000000"},
    };
    for (const auto& [module, clicks, changed] : cases) {
        const auto filter = open(module);
        const QByteArray before = settings(*filter);
        EXPECT_FALSE(edit(*filter, clicks + QStringList("Cancel")));
        EXPECT_EQ(settings(*filter), before) << module;
        EXPECT_TRUE(edit(*filter, clicks + QStringList("OK")));
        EXPECT_EQ(settings(*filter), changed) << module;
    }
}

} // namespace
