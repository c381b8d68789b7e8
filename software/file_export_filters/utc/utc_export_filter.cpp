/*
 * Writes frame times to a file, one record per frame, as raw values, text lines or fixed 88-byte
 * records. openInstance copies the settings into the instance for that number, so a later change
 * in the dialog affects only files opened afterwards. writeFrame takes just the time from the
 * frame and passes it to writeTimestamp, which has recordOf build the bytes and writes them.
 * closeInstance adds the frame count if wanted and finishes the file. Failures with a text go
 * through fail to the host.
 */
#include "common/data/frame.h"
#include "common/system/raise.h"
#include "interfaces/export_filter.h"
#include "software/file_export_filters/common_qt/export_settings_store.h"
#include "software/file_export_filters/common_qt/filter_with_instances.h"
#include "software/file_export_filters/common_qt/output_file.h"
#include "software/file_export_filters/utc/utc_settings_dialog.h"

#include <boost/make_shared.hpp>

namespace {

// The numbers are stored in the settings and equal the positions in the dialog's list of formats,
// so neither can be reordered alone.
enum FileFormat : int { Binary = 0, Number = 1, UtcTime = 2, LocalTime = 3, Dat = 4, PaddedNumber = 5 };

// Names the formats that aren't text, because the text formats have no continuous range: Dat (4)
// lies between LocalTime (3) and PaddedNumber (5).
bool isText(int format) {
    return format != Binary && format != Dat;
}

#pragma pack(push, 1)
// This is the layout in the file, so fields can't be moved or resized. Without the packing, the
// compiler could put padding before `timestamp` to align it. The offsets are 0, 4, 12, 20 and 84.
struct DatRecord {
    std::uint32_t reserved1 = 0;
    std::uint64_t timestamp;
    // In units chosen by the precision setting, unlike `timestamp`, which stays in ticks.
    std::int64_t sinceFirst;
    // The initializer fills the rest of the array with zeros.
    char writer[64] = "Written by Lumetra UTC File Filter";
    std::uint32_t reserved2 = 0;
};
#pragma pack(pop)
// 4 + 8 + 8 + 64 + 4 bytes.
static_assert(sizeof(DatRecord) == 88);

// The state of one output file. The settings in it stay fixed from openInstance on, so that all
// records of a file have the same form.
struct FilterInstance {
    OutputFile file;
    int format = Binary;
    bool useFrameCount = false;
    bool useFrameNumber = false;
    bool includeMicroseconds = false;
    int precision = 0;
    // Counts only completely written records. It is also the source of the frame numbers and of
    // the count at the end.
    std::uint64_t recordCount = 0;
    std::uint64_t firstTimestamp = 0;
};

/// Writes the times of a camera's frames, without the images.
class UTCFileExportFilter : public FilterWithInstances<Lumetra::ExportFilter, FilterInstance> {
public:
    // Settings are looked up by text, so these keys must match the ones in openInstance and
    // showSettingsDialog.
    UTCFileExportFilter(Lumetra::GenericFilter* host, const QByteArray& settings)
        : m_host(host),
          m_settings({{"FileFormat", int(Binary)},
                      {"UseFrameCount", false},
                      {"UseFrameNumber", false},
                      {"IncludeMicroseconds", false},
                      {"AppendTimeStampToFileName", false},
                      {"DateTimePrecision", 0}}) {
        m_settings.load(settings);
    }

    const char* fileExtension() const override { return ".utc"; }
    int capabilities() override { return MultipleFramesPerFile; }
    // writeFrame uses nothing of a frame but its timestamp.
    bool needsImageData() override { return false; }
    unsigned bytesPerFrame(Common::DataTypeHandle) override { return sizeof(std::uint64_t); }

    bool openInstance(QString path, bool, Common::DataTypeHandle, int number) override {
        const auto instance = findInstance(unsigned(number));
        if (!instance)
            return false;
        instance->format = m_settings.value("FileFormat").toInt();
        instance->useFrameCount = m_settings.value("UseFrameCount").toBool();
        instance->useFrameNumber = m_settings.value("UseFrameNumber").toBool();
        instance->includeMicroseconds = m_settings.value("IncludeMicroseconds").toBool();
        instance->precision = m_settings.value("DateTimePrecision").toInt();
        instance->recordCount = 0;
        // The stored number can be anything, and recordOf would treat an unknown one, such as 6,
        // as a UTC time.
        if (instance->format < Binary || instance->format > PaddedNumber)
            return fail(QStringLiteral("Unknown file format %1.").arg(instance->format));
        return instance->file.openForMultipleFrames(path) ||
               fail(QStringLiteral("Failed to open file \"%1\" for writing. %2")
                        .arg(path, instance->file.errorString()));
    }

    bool writeFrame(QString path, Common::FrameHandle frame, unsigned number) override {
        if (!frame)
            Common::raise("Empty frame.");
        return writeTimestamp(path, std::uint64_t(frame->getTimestamp().ticks()), number);
    }

    bool writeTimestamp(QString, std::uint64_t timestamp, unsigned number) override {
        const auto instance = findInstance(number);
        if (!instance || !instance->file.isOpen())
            return false;
        // If writing the first record fails, the count stays 0 and the next attempt sets the first
        // time again.
        if (instance->recordCount == 0)
            instance->firstTimestamp = timestamp;
        const QByteArray record = recordOf(*instance, timestamp);
        // Remembered so that a partly written record can be removed. A fragment would shift all
        // later records of the binary formats.
        const std::uint64_t start = instance->file.position();
        if (!instance->file.write(record.constData(), std::uint64_t(record.size()))) {
            fail("Failed to write timestamp. " + instance->file.errorString());
            instance->file.cutAt(start);
            return false;
        }
        // Not reached after a failure, so the numbers in the file have no gaps: the next frame
        // gets the number of the failed one.
        ++instance->recordCount;
        return true;
    }

    bool closeInstance(int number) override {
        const auto instance = findInstance(unsigned(number));
        if (!instance)
            return false;
        bool written = true;
        if (instance->file.isOpen() && instance->useFrameCount) {
            // A 64-bit variable, because writeValue gets the value itself and its type matters for
            // the size in the file.
            const std::uint64_t count = instance->recordCount;
            const QByteArray line = "# of Frames: " + QByteArray::number(qulonglong(count)) + "\r\n";
            written = isText(instance->format)
                          ? instance->file.write(line.constData(), std::uint64_t(line.size()))
                          : instance->file.writeValue(count);
            if (!written)
                fail("Failed to write the frame count. " + instance->file.errorString());
        }
        // Also done if writing the count failed, so that the file is closed off in any case; the
        // result still reports that failure.
        if (!instance->file.finish())
            return fail("Failed to write timestamps. " + instance->file.errorString());
        return written;
    }

    void saveSettings(QByteArray* block) override { m_settings.save(block); }
    bool hasSettingsDialog() override { return true; }
    bool showSettingsDialog(QWidget* parent) override {
        UTCSettingsDialog dialog(parent, {m_settings.value("FileFormat").toInt(),
                                          m_settings.value("UseFrameCount").toBool(),
                                          m_settings.value("UseFrameNumber").toBool(),
                                          m_settings.value("IncludeMicroseconds").toBool(),
                                          m_settings.value("DateTimePrecision").toInt()});
        // Cancelling leaves the settings as they were.
        if (dialog.exec() != QDialog::Accepted)
            return false;
        const UTCSettingsDialog::Choices choices = dialog.choices();
        m_settings.set("FileFormat", choices.fileFormat);
        m_settings.set("UseFrameCount", choices.frameCount);
        m_settings.set("UseFrameNumber", choices.frameNumbers);
        m_settings.set("IncludeMicroseconds", choices.microseconds);
        m_settings.set("DateTimePrecision", choices.precision);
        return true;
    }

private:
    // Builds the complete record in memory, so that writeTimestamp can write it with a single
    // call. The instance must already have its first time, because Dat counts from there.
    static QByteArray recordOf(const FilterInstance& instance, std::uint64_t timestamp) {
        if (instance.format == Binary)
            return {reinterpret_cast<const char*>(&timestamp), sizeof timestamp};
        if (instance.format == Dat) {
            DatRecord record;
            record.timestamp = timestamp;
            // A tick is 100 ns. Precision 1 gives microseconds, 2 gives ticks, and any other value
            // gives milliseconds.
            const int ticksPerUnit = instance.precision == 1 ? 10 : instance.precision == 2 ? 1 : 10000;
            // The unsigned difference is made signed before the division, so a frame earlier than
            // the first gets a negative time: 900000 after a first 1000000 gives -100000 ticks, or
            // -10 ms. 25000000 ticks after the first give 2500 ms.
            record.sinceFirst = std::int64_t(timestamp - instance.firstTimestamp) / ticksPerUnit;
            return {reinterpret_cast<const char*>(&record), sizeof record};
        }

        // Only text formats get here, so frame numbers never appear in the binary ones. The first
        // line starts with "1) ". Padding to 20 digits fits the largest unsigned 64-bit value; 42
        // becomes eighteen zeros and "42".
        QString line;
        if (instance.useFrameNumber)
            line = QStringLiteral("%1) ").arg(instance.recordCount + 1);
        if (instance.format == Number)
            line += QString::number(timestamp);
        else if (instance.format == PaddedNumber)
            line += QStringLiteral("%1").arg(timestamp, 20, 10, QChar('0'));
        else
            line += dateAndTime(instance, Common::Timestamp(std::int64_t(timestamp)));
        return line.toLatin1() + "\r\n";
    }

    static QString dateAndTime(const FilterInstance& instance, Common::Timestamp timestamp) {
        const Common::DateTime time =
            instance.format == LocalTime ? timestamp.toLocalDateTime() : timestamp.toUtcDateTime();
        // The month counts from 0 and the year from 1900: month 0, day 5, year 124 gives
        // "01/05/2024".
        QString text = QString::asprintf("%02d/%02d/%04d %02d:%02d:%02d:%03d", time.month + 1, time.day,
                                         time.yearsSince1900 + 1900, time.hour, time.minute, time.second,
                                         time.milliseconds);
        if (instance.includeMicroseconds)
            text += QString::asprintf(":%03d", time.microseconds);
        return text;
    }

    // Always returns false, so that callers can report and return in one statement. Without a host
    // the text is dropped.
    bool fail(const QString& text) const {
        if (m_host)
            m_host->reportMessage(Lumetra::GenericFilter::Error, text, "UTC");
        return false;
    }

    // Not owned; it must outlive the filter.
    Lumetra::GenericFilter* const m_host;
    ExportSettingsStore m_settings;
};

} // namespace

// C linkage keeps the exported name free of C++ mangling, so that it can be looked up by its plain
// name.
extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter* host,
                                                                        QByteArray settings) {
    return boost::make_shared<UTCFileExportFilter>(host, settings);
}
