/*
 * Loads an export filter from its module and passes writing, reading and settings calls on to it.
 * Outputs are registered first and opened in the filter by their first write, which also decides
 * whether an existing file may be replaced. That question is put to the user in the main thread
 * while the writing thread waits, and the answers for all files are shared by all outputs.
 * Cancelling sets a flag that turns later writes into successful no-ops and wakes the waiting
 * thread. Settings are read once on construction and stored again under the same group.
 */
#include "application/engine/hosting/export_filter_wrapper.h"

#include "application/engine/application.h"
#include "application/engine/configuration_file.h"
#include "application/engine/hosting/module_library.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "common/system/raise.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QFileInfo>
#include <QThread>

namespace Ostrel {

namespace {

const QString settingsKey = QStringLiteral("Settings");

// The operation is part of the group name, so the same filter keeps separate settings for each
// purpose, such as "Record - TIFF" and "Export - TIFF".
QString settingsGroup(Operation operation, const QString& label) {
    const char* word = operation == Operation::Record   ? "Record"
                       : operation == Operation::Review ? "Review"
                       : operation == Operation::Export ? "Export"
                                                        : "Unknown";
    return QStringLiteral("%1 - %2").arg(word, label);
}

/// Returns true if `call` succeeds. Some filters show an error before they return false. That error is then
/// thrown as an exception, so that the caller knows the reason.
template <typename Call>
bool attempt(const Call& call) {
    // Discards an error left by an earlier call, which would otherwise be taken as the reason if
    // this call fails.
    Application::takeReportedError();
    if (call())
        return true;
    if (const QString reason = Application::takeReportedError(); !reason.isEmpty())
        Common::raiseUnlogged(reason.toStdString());
    return false;
}

} // namespace

ExportFilterWrapper::ExportFilterWrapper(const QString& label, const QString& modulePath,
                                         Lumetra::GenericFilter* host, Operation operation)
    : m_label(label), m_operation(operation) {
    ModuleLibrary module;
    if (!module.load(modulePath))
        Common::raiseUnlogged(Common::text(label.toStdString(), " filter failed to load. ",
                                           module.errorString().toStdString()));
    const auto open = module.resolve<Lumetra::OpenExportFilter>("qvOpenExportFilter");
    if (!open)
        Common::raiseUnlogged(
            Common::text("File \"", modulePath.toStdString(), "\" is not a valid export filter."));

    m_filter =
        open(host, ConfigurationFile(settingsGroup(operation, label)).value(settingsKey).toByteArray());
    if (!m_filter)
        Common::raiseUnlogged(
            Common::text("Export format \"", label.toStdString(), "\" failed to initialize."));
    // Connected only after the filter has received its stored settings, so signals sent while it
    // opens don't cause a save.
    connect(m_filter.get(), &Lumetra::ExportFilter::sigSettingsChanged, this,
            &ExportFilterWrapper::saveSettings);
}

// The settings are saved while the filter can still be asked for them. Disconnecting comes before
// the last call to the filter, so that a change signalled during that call can't reach a partly
// destroyed object.
ExportFilterWrapper::~ExportFilterWrapper() {
    saveFormSettings();
    m_filter->disconnect(this);
    m_filter->reserved17();
}

unsigned ExportFilterWrapper::bytesPerFrame(const Common::DataTypeHandle& dataType) const {
    return dataType ? m_filter->bytesPerFrame(dataType) : 0;
}

// Writing

bool ExportFilterWrapper::clearInstances() {
    return attempt([this] { return m_filter->clearInstances(); });
}

bool ExportFilterWrapper::createInstances(const QString& path, const std::vector<Stream>& streams) {
    // The lists are parallel: entry 2 in each of them belongs to stream 2. Null compressions are
    // therefore added too, because leaving them out would shift the later entries.
    const auto compressions = boost::make_shared<std::vector<Common::CompressionInfoHandle>>();
    std::vector<Common::DataTypeHandle> dataTypes;
    std::vector<Common::Conversion::Sequence> conversions;
    std::vector<QString> names;
    std::vector<Lumetra::ExportFilter::FrameSpan> spans;
    for (const Stream& stream : streams) {
        compressions->push_back(stream.compression);
        dataTypes.push_back(stream.dataType);
        conversions.push_back(stream.conversion);
        names.push_back(stream.name);
        spans.push_back(stream.span);
    }
    // The camera data must be set before the instances are created.
    if (m_filter->wantsCameraData())
        m_filter->setCameraData(compressions);
    return attempt([&] { return m_filter->createInstances(path, dataTypes, conversions, names, spans); });
}

bool ExportFilterWrapper::addInstance(const QString& path, bool oneFilePerFrame, int instance) {
    // Ask before locking `m_mutex`. `mayWriteTo` locks it as well, and the main thread needs it to
    // deliver the answer, so asking under the lock would deadlock.
    const bool accepted = oneFilePerFrame || mayWriteTo(path);
    std::lock_guard lock(m_mutex);
    // A refusal also removes an earlier output with this number. Later writes to the number then
    // fail instead of going to the earlier file.
    if (accepted)
        m_instances[instance] = std::make_shared<Instance>(Instance{path, oneFilePerFrame});
    else
        m_instances.erase(instance);
    return accepted;
}

bool ExportFilterWrapper::writeFrame(const QString& path, const Common::FrameHandle& frame, int instance) {
    return write(path, frame ? frame->getDataType() : nullptr, instance, [&](const QString& target) {
        return m_filter->writeFrame(target, frame, unsigned(instance));
    });
}

bool ExportFilterWrapper::writeTimestamp(const QString& path, std::uint64_t timestamp, int instance) {
    return write(path, nullptr, instance, [&](const QString& target) {
        return m_filter->writeTimestamp(target, timestamp, unsigned(instance));
    });
}

// Common path for frames and timestamps. The state is looked up under the lock, but the filter is
// called without it, so a slow write doesn't block `cancelWriting` or other outputs.
bool ExportFilterWrapper::write(const QString& path, const Common::DataTypeHandle& dataType, int number,
                                const Write& write) {
    std::shared_ptr<Instance> instance;
    bool isOpen = false;
    {
        std::lock_guard lock(m_mutex);
        // Tested before the lookup, so after a cancellation even an unknown number counts as
        // success and the caller sees no write error.
        if (m_canceled)
            return true;
        const auto found = m_instances.find(number);
        if (found == m_instances.end())
            return false;
        // The shared pointer keeps the output's data alive if `closeInstance` removes it from the
        // map during the write.
        instance = found->second;
        isOpen = instance->isOpen;
    }
    // Opening waits for the first write because the data type is known only then; it is null for a
    // timestamp. If opening fails, `isOpen` stays false and the next write tries again.
    if (!isOpen) {
        if (!attempt([&] {
                return m_filter->openInstance(instance->path, instance->oneFilePerFrame, dataType, number);
            }))
            return false;
        std::lock_guard lock(m_mutex);
        instance->isOpen = true;
    }
    // Checks only the caller's path. The output's own path was settled in `addInstance`, and its
    // file may exist by now because the filter has just opened it.
    if (!mayWriteTo(path))
        return true;
    return attempt([&] { return write(path.isEmpty() ? instance->path : path); });
}

bool ExportFilterWrapper::closeInstance(int instance) {
    bool isOpen = false;
    {
        std::lock_guard lock(m_mutex);
        // Removing the entry under the lock means that only one caller can close an output.
        // Closing an unknown, unopened or already closed number returns true without a call to the
        // filter.
        const auto closed = m_instances.extract(instance);
        isOpen = closed && closed.mapped()->isOpen;
    }
    return !isOpen || attempt([&] { return m_filter->closeInstance(instance); });
}

// The overwrite question

bool ExportFilterWrapper::mayWriteTo(const QString& path) {
    if (path.isEmpty() || !QFileInfo::exists(path))
        return true;
    // The main thread must ask directly. If it queued the question and waited, its event loop
    // could never run the question.
    if (QThread::currentThread() == QCoreApplication::instance()->thread())
        return askInMainThread(path);

    // Threads ask one after another. If the first answer is "yes to all", the next thread finds it
    // in `rememberedAnswer` and the user sees no second question.
    std::lock_guard oneAtATime(m_askMutex);
    if (const std::optional<bool> answer = rememberedAnswer())
        return *answer;
    // The question may still be in the event queue when this wait and the operation have ended. So it only
    // holds a weak pointer to the filter. Otherwise, a question that is never asked could keep the filter
    // until after the application is destroyed.
    const auto answer = std::make_shared<std::optional<bool>>();
    const auto ask = [filter = weak_from_this(), path, answer] {
        // This handle keeps the filter alive while the question is open, even if all other owners
        // let go of it.
        const Handle self = filter.lock();
        if (!self || self->isAnswered(*answer))
            return;
        const bool accepted = self->askInMainThread(path);
        // The answer is stored under the mutex that the waiting thread uses for its test, so the
        // wake-up can't fall between that test and the wait.
        std::lock_guard lock(self->m_mutex);
        *answer = accepted;
        self->m_answered.notify_all();
    };
    QMetaObject::invokeMethod(QCoreApplication::instance(), ask, Qt::QueuedConnection);
    std::unique_lock lock(m_mutex);
    // The wait releases `m_mutex`. `*answer` tests whether there is an answer, not what it is, so
    // a "no" ends the wait too.
    m_answered.wait(lock, [&] { return *answer || m_canceled; });
    // Without an answer, set it to false. The main thread then no longer asks.
    *answer = answer->value_or(false);
    return **answer;
}

bool ExportFilterWrapper::isAnswered(const std::optional<bool>& answer) {
    std::lock_guard lock(m_mutex);
    return answer.has_value();
}

// Empty means that the user must be asked. Cancellation and "no to all" are tested first, so they
// outweigh "yes to all".
std::optional<bool> ExportFilterWrapper::rememberedAnswer() {
    std::lock_guard lock(m_mutex);
    if (m_canceled || m_noToAll)
        return false;
    if (m_yesToAll)
        return true;
    return {};
}

bool ExportFilterWrapper::askInMainThread(const QString& path) {
    using Answer = Questions::Overwrite;
    // Checked again because an answer or a cancellation may have arrived while this question was
    // in the event queue.
    if (const std::optional<bool> answer = rememberedAnswer())
        return *answer;
    // If asking fails, this stays "no" for this file only, and nothing is overwritten without
    // consent.
    Answer answer = Answer::No;
    try {
        answer = Questions::instance().overwrite(path);
    } catch (...) {
        showMessage(Common::Log::Warning, Common::text("Failed to ask about \"", path.toStdString(), "\". ",
                                                       Common::currentExceptionText()));
    }
    bool accepted = answer == Answer::Yes || answer == Answer::YesToAll;
    {
        std::lock_guard lock(m_mutex);
        m_yesToAll = m_yesToAll || answer == Answer::YesToAll;
        m_noToAll = m_noToAll || answer == Answer::NoToAll;
        m_canceled = m_canceled || answer == Answer::Cancel;
        // `cancelWriting` may have been called while the question was open. A "yes" given after
        // that no longer counts.
        accepted = accepted && !m_canceled;
    }
    // Emitted after the lock is released, because a directly connected slot may call
    // `cancelWriting`, which locks the same mutex.
    if (answer == Answer::Cancel)
        emit sigCancel();
    return accepted;
}

void ExportFilterWrapper::resetOverwriteAnswers() {
    std::lock_guard lock(m_mutex);
    m_yesToAll = m_noToAll = m_canceled = false;
}

// Outputs stay registered, so those already open can and must still be closed with
// `closeInstance`.
void ExportFilterWrapper::cancelWriting() {
    std::lock_guard lock(m_mutex);
    m_canceled = true;
    m_answered.notify_all();
}

// Reading

bool ExportFilterWrapper::openForReading(const QString& path) {
    m_reading = true; // so that `closeReading` can interrupt it
    return m_reading = m_filter->openForReading(path);
}

bool ExportFilterWrapper::closeReading() {
    // The exchange lets only one of several callers close the filter, so repeated calls do nothing
    // and still return true.
    if (m_reading.exchange(false))
        m_filter->closeReading();
    return true;
}

bool ExportFilterWrapper::frameNumberAtTime(int stream, std::uint64_t time, std::uint64_t* frameNumber,
                                            std::uint64_t* frameTime) {
    return m_reading && m_filter->frameNumberAtTime(stream, time, frameNumber, frameTime);
}

bool ExportFilterWrapper::frameTime(int stream, std::uint64_t frameNumber, std::uint64_t* time) {
    return m_reading && m_filter->frameTime(stream, frameNumber, time);
}

Common::FrameHandle ExportFilterWrapper::readFrame(int stream, std::uint64_t frameNumber) {
    return m_reading ? m_filter->readFrame(stream, frameNumber) : nullptr;
}

Lumetra::ExportFilter::CameraDataList ExportFilterWrapper::cameraData() {
    return m_reading ? m_filter->cameraData() : nullptr;
}

bool ExportFilterWrapper::updateCameraData(const Lumetra::ExportFilter::CameraDataHandle& camera) {
    return m_reading && m_filter->updateCameraData(camera);
}

// Event markers are passed on whether or not a recording is open, unlike the reading functions
// above.
bool ExportFilterWrapper::addEventMarker(std::uint64_t time, const QString& text) {
    return m_filter->addEventMarker(time, text);
}

bool ExportFilterWrapper::eventMarkers(Lumetra::ExportFilter::EventMarkers& markers) {
    return m_filter->eventMarkers(markers);
}

// Settings

QWidget* ExportFilterWrapper::createSettingsWidget() {
    // Never reset, so from now on each `saveFormSettings` call saves, including the one in the
    // destructor.
    m_isFormShown = true;
    return m_filter->createSettingsWidget(nullptr);
}

QWidget* ExportFilterWrapper::settingsForm(bool hideApply) {
    m_isFormShown = true;
    return m_filter->settingNames().isEmpty() ? nullptr
                                              : Questions::instance().settingsForm(*this, hideApply);
}

QMap<QString, QVariant> ExportFilterWrapper::settingValues() {
    QMap<QString, QVariant> values;
    for (const QString& name : m_filter->settingNames()) {
        QList<QString> choices;
        QVariant value, minimum, maximum, defaultValue;
        // Settings that the filter can't return are left out, so `configure` neither compares nor
        // restores them.
        if (m_filter->getSetting(name, &value, &choices, &minimum, &maximum, &defaultValue))
            values[name] = value;
    }
    return values;
}

// Takes a snapshot, then uses the filter's own dialog if it has one, or else a window with its
// widget or a generated form. With neither widget nor settings, nothing is shown and the result is
// false.
bool ExportFilterWrapper::configure(QWidget* parent) {
    bool accepted = false;
    try {
        const QMap<QString, QVariant> before = settingValues();
        if (m_filter->hasSettingsDialog()) {
            accepted = m_filter->showSettingsDialog(parent);
        } else {
            QWidget* widget = m_filter->createSettingsWidget(nullptr);
            if (widget || !m_filter->settingNames().isEmpty())
                accepted = Questions::instance().editSettings(parent, widget, *this);
        }
        // Restore the previous settings, because a filter's own form changes them immediately.
        if (!accepted)
            for (const QMap<QString, QVariant> now = settingValues(); const QString& name : before.keys())
                if (now[name] != before[name])
                    m_filter->setSetting(name, before[name]);
    } catch (...) {
        showMessage(Common::Log::Warning,
                    Common::text("Failed to show settings dialog for ", m_label.toStdString(), ". ",
                                 Common::currentExceptionText()));
        return false;
    }
    // Save the settings here, because most filters don't report changes.
    if (accepted)
        saveSettings();
    return accepted;
}

void ExportFilterWrapper::saveFormSettings() {
    if (m_isFormShown)
        saveSettings();
}

void ExportFilterWrapper::saveSettings() {
    if (m_operation == Operation::None)
        return;
    // Exceptions must not leave this method, because the destructor calls it and a throw from
    // there would end the program.
    try {
        QByteArray block;
        m_filter->saveSettings(&block);
        ConfigurationFile(settingsGroup(m_operation, m_label)).setValue(settingsKey, block);
    } catch (...) {
        showMessage(Common::Log::Warning, Common::text("Failed to save settings for ", m_label.toStdString(),
                                                       ". ", Common::currentExceptionText()));
    }
}

} // namespace Ostrel
