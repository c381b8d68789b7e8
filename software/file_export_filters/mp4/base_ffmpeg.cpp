/*
 * Exports the frames of one or more cameras to MP4 files, one file per camera. An instance is
 * created, opened, given its frames and closed, in that order, and each call finds it by its
 * number. If the user has set a frame rate, the file starts when it is opened. Otherwise the first
 * frames are held back until their times reveal the rate; then the file starts and they are
 * written in the order of their arrival. The settings are shared with the form that edits them.
 */
#include "common/system/raise.h"
#include "software/file_export_filters/common_qt/filter_with_instances.h"
#include "software/file_export_filters/mp4/default_settings_widget.h"
#include "software/file_export_filters/mp4/mp4_settings.h"
#include "software/file_export_filters/mp4/video_export_lib.h"

#include <boost/make_shared.hpp>

#include <QSettings>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace {

const QString title = QStringLiteral("MPEG-4");

/// The file of one camera.
struct Output {
    // Set by `createInstances`. Only used for the frame rate, when the times of the first frames
    // can't be used.
    Lumetra::ExportFilter::FrameSpan span;
    QString path;
    std::unique_ptr<VideoExportLib> file;
    // While this is false, `writeFrame` collects frames in `waiting` instead of writing them.
    bool isStarted = false;
    /// The first frames, until their rate is known. Not needed if the user has set the frame rate.
    std::vector<Common::FrameHandle> waiting;
};

/// Returns true if these frames are enough to determine the frame rate. The first ones often arrive in a
/// burst.
bool areEnoughForRate(const std::vector<Common::FrameHandle>& frames) {
    constexpr std::size_t minFrames = 8, maxFrames = 30, maxBytes = 128 << 20;
    const std::size_t count = frames.size();
    // From 8 frames on, one second of video is enough, or so much memory that the next frame would
    // exceed 128 MiB. With frames of 1920 x 1080 x 3 = 6220800 bytes, that happens at 21 frames,
    // because 22 of them need more than 134217728 bytes. The check of `count` comes first, so
    // `front` and `back` are never called on an empty list.
    return count >= maxFrames ||
           (count >= minFrames && (frames.back()->getTimestamp() - frames.front()->getTimestamp() >=
                                       Common::Timestamp::ticksPerSecond ||
                                   (count + 1) * frames.back()->getBuffer()->getSize() > maxBytes));
}

/// Returns the rate at which the first frames were taken, without pauses. If their times can't be used,
/// returns the average rate of all frames.
double rateOf(const std::vector<Common::FrameHandle>& frames, const Lumetra::ExportFilter::FrameSpan& span) {
    std::vector<std::int64_t> distances;
    // Steps back in time are left out. Distances of zero stay, because these frames count for the
    // rate too.
    for (std::size_t i = 1; i < frames.size(); ++i)
        if (const std::int64_t distance = frames[i]->getTimestamp() - frames[i - 1]->getTimestamp();
            distance >= 0)
            distances.push_back(distance);
    std::ranges::sort(distances);
    if (!distances.empty()) {
        // A distance is a pause if it's longer than a second and longer than five times the
        // median. For 40, 40, 40 and 5000 ms, the median is 40 ms and the limit one second, so the
        // last distance is dropped and 3 frames in 120 ms give a rate of 25. With a picture every
        // 2 seconds, the limit is 10 seconds, so slow recordings keep their distances. Both the
        // median and `upper_bound` need the sorted order.
        const std::int64_t maxDistance =
            std::max(5 * distances[(distances.size() - 1) / 2], Common::Timestamp::ticksPerSecond);
        distances.erase(std::ranges::upper_bound(distances, maxDistance), distances.end());
    }
    const std::int64_t sum = std::accumulate(distances.begin(), distances.end(), std::int64_t(0));
    if (sum > 0) {
        const double rate = double(distances.size()) * Common::Timestamp::ticksPerSecond / double(sum);
        // The rate can be rounded, because each picture has its own time. This is necessary for MPEG-4: if
        // the rate isn't a whole number, FFmpeg takes the frequency of the video's finest clock for the frame
        // rate.
        return rate < 10 ? rate : std::round(rate);
    }
    // Reached if there are fewer than two frames or all usable distances are zero. A span of 50
    // frames in 10 seconds gives 5. Counting at least one second avoids a division by zero if the
    // first and last times are equal.
    const double seconds = double(span.lastTime - span.firstTime) / Common::Timestamp::ticksPerSecond;
    return span.frameCount > 0 ? double(span.frameCount) / std::max(1.0, seconds) : double(frames.size());
}

/// Propagates exceptions from `work`, with the text `failure` before their own.
template <typename Work>
void attempt(const char* failure, Work work) {
    try {
        work();
    } catch (...) {
        Common::raise(failure + Common::currentExceptionText());
    }
}

// Returns the texts from which a setting must be chosen, or null if there is no such list for it.
const QStringList* choicesOf(const QString& setting) {
    return setting == Mp4Settings::codec         ? &Mp4Settings::codecs()
           : setting == Mp4Settings::pixelFormat ? &Mp4Settings::pixelFormats()
           : setting == Mp4Settings::speed       ? &Mp4Settings::speeds()
           : setting == Mp4Settings::profile     ? &Mp4Settings::profiles()
           : setting == Mp4Settings::vc3Profile  ? &Mp4Settings::vc3Profiles()
                                                 : nullptr;
}

const Mp4Settings::Range* rangeOf(const QString& setting) {
    return setting == Mp4Settings::frameRate ? &Mp4Settings::frameRates
           : setting == Mp4Settings::quality ? &Mp4Settings::qualities
           : setting == Mp4Settings::targetBitRate || setting == Mp4Settings::maximumBitRate
               ? &Mp4Settings::bitRates
               : nullptr;
}

/// Writes videos that everyone can play.
class Base_FFmpeg : public FilterWithInstances<Lumetra::ExportFilter, Output> {
public:
    Base_FFmpeg(Lumetra::GenericFilter* host, const QByteArray& settings)
        : m_host(host), m_settings(std::make_shared<ExportSettingsStore>(Mp4Settings::all())) {
        // Begin with the settings for the whole program. They apply unless this use of the filter has its
        // own.
        QSettings program;
        program.beginGroup(title + " Settings");
        for (const ExportSettingsStore::Setting& setting : Mp4Settings::all()) {
            QVariant value = program.value(setting.name, setting.defaultValue);
            // `QSettings` may return numbers and truth values as text, depending on where they are
            // stored. This restores the type of the default value.
            value.convert(int(setting.defaultValue.type()));
            m_settings->set(setting.name, value);
        }
        // Comes before the callback is registered, so that loading isn't announced to the host as
        // a change.
        m_settings->load(settings);
        // Let the host store every change immediately, because the program could crash.
        m_settings->onChanged([this] { emit sigSettingsChanged(); });
    }
    // The form can keep the store alive after the filter is gone. The callback refers to this
    // filter, so it must not stay there.
    ~Base_FFmpeg() override { m_settings->onChanged({}); }

    const char* fileExtension() const override { return ".mp4"; }
    int capabilities() override { return MultipleFramesPerFile | MultipleCameras | OneSizePerFile; }
    bool canCalculateRequiredSpace() override { return false; }

    bool createInstances(const QString& path, const std::vector<Common::DataTypeHandle>& dataTypes,
                         const std::vector<Common::Conversion::Sequence>& conversions,
                         const std::vector<QString>& names, const std::vector<FrameSpan>& spans) override {
        clearInstances();
        FilterWithInstances::createInstances(path, dataTypes, conversions, names, spans);
        // The lists may differ in length. An instance without a span keeps an empty one.
        for (std::size_t i = 0; i < std::min(dataTypes.size(), spans.size()); ++i)
            findInstance(i)->span = spans[i];
        return true;
    }

    bool openInstance(QString path, bool, Common::DataTypeHandle dataType, int number) override {
        const std::shared_ptr<Output> output = findInstance(std::size_t(number));
        if (!output)
            return false;
        // Prepared separately and moved into place at the end. If opening or starting throws an
        // exception, the instance remains as it was.
        Output opened{output->span, path, {}, false, {}};
        attempt("Failed to initialize export. ",
                [&] { opened.file = std::make_unique<VideoExportLib>(*m_settings, dataType); });
        // Zero means that the rate isn't set. The start is then left to `writeFrame` or
        // `closeInstance`.
        const double rate = m_settings->value(Mp4Settings::frameRate).toDouble();
        if (rate > 0)
            start(opened, rate);
        *output = std::move(opened);
        return true;
    }

    bool writeFrame(QString, Common::FrameHandle frame, unsigned number) override {
        const std::shared_ptr<Output> output = findInstance(number);
        if (!output || !output->file)
            return false;
        if (!frame)
            Common::raise("Empty frame.");
        if (output->isStarted) {
            write(*output, frame);
        } else {
            output->waiting.push_back(frame);
            if (areEnoughForRate(output->waiting))
                writeWaiting(*output);
        }
        return true;
    }

    bool closeInstance(int number) override {
        const std::shared_ptr<Output> output = findInstance(std::size_t(number));
        if (!output || !output->file)
            return false;
        // A short export may end before there are enough frames for the rate. They have to do now,
        // or they would be lost.
        if (!output->waiting.empty())
            writeWaiting(*output);
        // Reset `file`, so that later frames are rejected. They would never be written.
        attempt("Failed to export frame. ", [&] { std::exchange(output->file, nullptr)->finish(); });
        return true;
    }

    void saveSettings(QByteArray* block) override { m_settings->save(block); }

    QList<QString> settingNames() override {
        using namespace Mp4Settings;
        return {frameRate, targetBitRate, maximumBitRate, useBitRate, codec,        setSpeed,    speed,
                quality,   setProfile,    profile,        useGroups,  encoderLevel, pixelFormat, vc3Profile};
    }

    bool getSetting(QString name, QVariant* value, QList<QString>* choices, QVariant* minimum,
                    QVariant* maximum, QVariant* defaultValue) override {
        // A name that isn't in `settingNames` is refused, even if the store knows it.
        if (!settingNames().contains(name) || !m_settings->get(name, value, defaultValue))
            return false;
        if (const QStringList* const all = choicesOf(name)) {
            // A stored text that is no longer a valid choice is reported as the first choice. The
            // store itself isn't changed.
            if (!all->contains(value->toString()))
                *value = all->first();
            if (choices)
                *choices = *all;
        }
        // Settings without a range get invalid variants as their limits.
        const Mp4Settings::Range* const range = rangeOf(name);
        if (minimum)
            *minimum = range ? QVariant(range->minimum) : QVariant();
        if (maximum)
            *maximum = range ? QVariant(range->maximum) : QVariant();
        return true;
    }

    bool setSetting(QString name, QVariant value) override { return m_settings->set(name, value); }

    QWidget* createSettingsWidget(QWidget* parent) override {
        // The form edits the same store, so its changes reach this filter without being copied
        // back. The value of `m_serverHosted` is passed once; a later change doesn't reach a form
        // that already exists.
        return new Lumetra::DefaultSettingsWidget(parent, title, m_settings, m_serverHosted);
    }
    void reserved50(bool serverHosted) override { m_serverHosted = serverHosted; }

private:
    void start(Output& output, double frameRate) {
        attempt("Export failed to start. ", [&] { output.file->start(output.path, frameRate); });
        // Not reached if the start fails, because `attempt` passes the exception on.
        output.isStarted = true;
        if (output.file->isCropped())
            report(Lumetra::GenericFilter::Information,
                   "\"" + output.path +
                       "\" lacks the last column or row of the pictures: the codec takes only even widths "
                       "and heights.");
        if (output.file->breaksLevel())
            report(Lumetra::GenericFilter::Warning,
                   "Devices of encoder level " + m_settings->value(Mp4Settings::encoderLevel).toString() +
                       " may refuse \"" + output.path +
                       "\": its pictures are too large or too many a second for them.");
    }

    void report(Lumetra::GenericFilter::Severity severity, const QString& text) const {
        if (m_host)
            m_host->reportMessage(severity, text, title);
    }

    static void write(Output& output, const Common::FrameHandle& frame) {
        attempt("Failed to export frame. ", [&] { output.file->writeFrame(frame); });
    }

    void writeWaiting(Output& output) {
        // The list is emptied before anything can fail. Otherwise `closeInstance` would try the
        // same frames again after an error.
        const std::vector<Common::FrameHandle> frames = std::exchange(output.waiting, {});
        start(output, rateOf(frames, output.span));
        for (const Common::FrameHandle& frame : frames)
            write(output, frame);
    }

    // May be null; messages are dropped then.
    Lumetra::GenericFilter* const m_host;
    /// Shared with the form, which may live longer than the filter.
    const std::shared_ptr<ExportSettingsStore> m_settings;
    bool m_serverHosted = false;
};

} // namespace

// C linkage keeps the name unmangled, so that it can be looked up in the library.
extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter* host,
                                                                        QByteArray settings) {
    return boost::make_shared<Base_FFmpeg>(host, settings);
}
