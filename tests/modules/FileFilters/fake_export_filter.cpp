/*
 * Records what an export filter is asked to do and answers as the test dictates through the global
 * `fakeExportFilter`. Actions such as opening or writing go through `handleCall`, which notes the
 * call as text and returns its result, while plain properties come from `fact` and leave no note.
 * Written frames stay in memory, and `readFrame` searches them there instead of reading a file.
 * The mutex guards the shared calls, frames and settings block, whereas setting values belong to
 * each filter object.
 */
#include "tests/modules/fake_export_filter.h"

#include "common/system/raise.h"
#include "interfaces/export_filter.h"

#include <boost/make_shared.hpp>

#include <QFile>
#include <QMap>
#include <QPoint>

namespace {

// These overloads must stand before `handleCall`: its template wouldn't find later ones for types
// such as int.
std::string toText(const QString& text) {
    return text.toStdString();
}
// A missing type is legal here and appears as "none" in the recorded call.
std::string toText(const Common::DataTypeHandle& type) {
    return type ? type->toString().c_str() : "none";
}
template <typename Number>
std::string toText(Number number) {
    return std::to_string(number);
}

/// Returns a property of the format: the value set by the test, or the usual one.
int fact(const std::string& name, int usual) {
    return fakeExportFilter.results.value(name, usual);
}

template <typename... Arguments>
bool handleCall(const std::string& name, const Arguments&... arguments) {
    std::string call = name + '(';
    ((call += toText(arguments) + ", "), ...);
    // Cuts the separator after the last argument: "readFrame(0, 7, " becomes "readFrame(0, 7)".
    // Without arguments there is nothing to cut, as in "closeReading()".
    if (sizeof...(arguments))
        call.resize(call.size() - 2);
    call += ')';
    {
        std::lock_guard lock(fakeExportFilter.mutex);
        fakeExportFilter.calls.push_back(call);
    }
    // Runs after the lock is released, so the hook may lock the mutex to look at the calls. The
    // result is looked up afterwards, so the hook can still decide how this call ends.
    fakeExportFilter.onCall(call);
    return fact(name, true);
}

class FakeFilter : public Lumetra::ExportFilter {
public:
    const char* fileExtension() const override { return ".fake"; }
    int capabilities() override {
        return fact("capabilities", MultipleFramesPerFile | SingleFramePerFile | MultipleCameras);
    }
    bool needsImageData() override { return fact("needsImageData", true); }
    bool supportsReview() override { return fact("supportsReview", true); }
    bool hasSettingsDialog() override { return fact("hasSettingsDialog", false); }
    bool wantsCameraData() override { return fact("wantsCameraData", false); }
    bool canCalculateRequiredSpace() override { return fact("canCalculateRequiredSpace", true); }

    bool createInstances(const QString& path, const std::vector<Common::DataTypeHandle>& dataTypes,
                         const std::vector<Common::Conversion::Sequence>&, const std::vector<QString>& names,
                         const std::vector<FrameSpan>& spans) override {
        // Packs all streams into one argument: path "a.fake" and stream "Left" with 5 frames are
        // noted as "createInstances(a.fake Left:5)". A list of names or spans shorter than the
        // types makes `at` throw.
        QString streams;
        for (std::size_t i = 0; i < dataTypes.size(); ++i)
            streams += QStringLiteral(" %1:%2").arg(names.at(i)).arg(spans.at(i).frameCount);
        return handleCall("createInstances", path + streams);
    }
    bool clearInstances() override { return handleCall("clearInstances"); }
    bool openInstance(QString path, bool oneFilePerFrame, Common::DataTypeHandle type,
                      int instance) override {
        // The temporary file object creates or empties the file and closes it at once. This
        // precedes the call, so the file exists even if opening is then reported as failed.
        if (fakeExportFilter.makesFiles)
            QFile(path).open(QFile::WriteOnly);
        return handleCall("openInstance", path, int(oneFilePerFrame), type, instance);
    }
    bool writeFrame(QString path, Common::FrameHandle frame, unsigned instance) override {
        // A refused frame is noted but not kept, so it can't be read back.
        if (!handleCall("writeFrame", path, frame->getFrameNumber(), instance))
            return false;
        std::lock_guard lock(fakeExportFilter.mutex);
        // Keeps the handle, not a copy of the pixels. The instance number used here is the stream
        // number in `readFrame`.
        fakeExportFilter.frames[int(instance)].push_back(frame);
        return true;
    }
    bool writeTimestamp(QString path, std::uint64_t timestamp, unsigned instance) override {
        return handleCall("writeTimestamp", path, timestamp, instance);
    }
    bool closeInstance(int instance) override { return handleCall("closeInstance", instance); }

    bool openForReading(QString path) override { return handleCall("openForReading", path); }
    bool closeReading() override { return handleCall("closeReading"); }
    Common::FrameHandle readFrame(int stream, std::uint64_t frameNumber) override {
        if (!handleCall("readFrame", stream, frameNumber))
            return {};
        std::lock_guard lock(fakeExportFilter.mutex);
        // If a number was written twice, the frame written first is returned. An unknown number
        // gives an empty handle.
        for (const Common::FrameHandle& frame : fakeExportFilter.frames[stream])
            if (frame->getFrameNumber() == frameNumber)
                return frame;
        return {};
    }

    bool supportsEventMarkers() override { return fact("supportsEventMarkers", false); }
    bool addEventMarker(const std::uint64_t& time, QString text) override {
        // Without marker support the call is refused and not even noted.
        return supportsEventMarkers() && handleCall("addEventMarker", time, text);
    }

    void saveSettings(QByteArray* block) override {
        handleCall("saveSettings");
        std::lock_guard lock(fakeExportFilter.mutex);
        *block = fakeExportFilter.settings;
    }
    bool showSettingsDialog(QWidget*) override { return handleCall("showSettingsDialog"); }
    QList<QString> settingNames() override {
        if (!fact("settingNames", true))
            return {};
        // "Gone" has no default value, so it is listed here although `getSetting` fails for it
        // until it has been set.
        return {"Level", "Mode", "Include_Header", "Gone", "Scale", "Title", "Count", "Corner"};
    }
    bool getSetting(QString name, QVariant* value, QList<QString>* choices, QVariant* minimum,
                    QVariant* maximum, QVariant* defaultValue) override {
        if (!m_values.contains(name))
            return false;
        *value = m_values[name];
        *defaultValue = defaults[name];
        // Only "Level" and "Scale" have limits and only "Mode" has choices. For other names those
        // outputs stay as the caller passed them.
        if (name == "Level") {
            *minimum = 0;
            *maximum = 10;
        } else if (name == "Scale") {
            *minimum = 0.0;
            *maximum = 1.0;
        } else if (name == "Mode") {
            *choices << "Slow"
                     << "Fast";
        }
        return true;
    }
    bool setSetting(QString name, QVariant value) override {
        if (!handleCall("setSetting", name, value.toString()))
            return false;
        // Stored before the signal, so that a directly connected slot already reads the new value.
        // A refused change does neither.
        m_values[name] = value;
        emit sigSettingsChanged();
        return true;
    }

private:
    // Must be declared before `m_values`, which is initialized from it; members are initialized in
    // the order of declaration.
    const QMap<QString, QVariant> defaults{
        {"Level", 5},       {"Mode", 0},   {"Include_Header", true}, {"Scale", 0.5},
        {"Title", "Title"}, {"Count", 12}, {"Corner", QPoint(1, 2)},
    };
    QMap<QString, QVariant> m_values = defaults;
};

} // namespace

extern "C" Q_DECL_EXPORT Lumetra::ExportFilterHandle qvOpenExportFilter(Lumetra::GenericFilter*,
                                                                        QByteArray settings) {
    // Stored first, so a test can check the settings even when it makes opening fail with an empty
    // handle.
    fakeExportFilter.openedWith = settings;
    return fact("qvOpenExportFilter", true) ? boost::make_shared<FakeFilter>() : nullptr;
}
