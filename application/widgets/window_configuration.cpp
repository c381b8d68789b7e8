#include "application/widgets/window_configuration.h"

#include "application/engine/application.h"
#include "application/engine/save_report.h"

#include <QEvent>
#include <QTimer>

#include <map>
#include <memory>

namespace Ostrel {

namespace {

constexpr char countKey[] = "Windows/size";

QString windowGroup(std::uint64_t window) {
    return QString("Windows/%1").arg(window + 1);
}

/// Writing it takes tens of milliseconds, more on a busy drive: too long for each of the many
/// small changes that a hand on a mouse wheel makes.
class ConfigurationFile : public QSettings {
public:
    ConfigurationFile() : QSettings(Application::configurationFilePath(), QSettings::IniFormat) {
        m_timer.setSingleShot(true);
        m_timer.setInterval(200);
        connect(&m_timer, &QTimer::timeout, this, [this] { store(); });
    }
    ~ConfigurationFile() override { store(); }

protected:
    bool event(QEvent* event) override {
        // Something has changed: Qt would write it now.
        if (event->type() != QEvent::UpdateRequest)
            return QSettings::event(event);
        m_timer.start();
        return true;
    }

private:
    void store() {
        static SaveReport report("The windows");
        sync();
        report.note(status() != QSettings::AccessError, fileName().toStdString());
    }

    QTimer m_timer;
};

std::unique_ptr<ConfigurationFile> openFile;

QSettings& configurationFile() {
    if (!openFile)
        openFile = std::make_unique<ConfigurationFile>();
    return *openFile;
}

} // namespace

WindowConfiguration::WindowConfiguration(std::uint64_t window, const QString& group)
    : m_file(configurationFile()) {
    Q_ASSERT(m_file.group().isEmpty());
    m_file.beginGroup(group.isEmpty() ? windowGroup(window) : windowGroup(window) + '/' + group);
}

WindowConfiguration::~WindowConfiguration() {
    m_file.endGroup();
}

void WindowConfiguration::close() {
    openFile.reset();
}

std::uint64_t WindowConfiguration::windowCount() {
    return configurationFile().value(countKey).toULongLong();
}

void WindowConfiguration::setWindowCount(std::uint64_t count) {
    configurationFile().setValue(countKey, qulonglong(count));
}

void WindowConfiguration::removeWindow(std::uint64_t window) {
    QSettings& file = configurationFile();
    const std::uint64_t last = file.value(countKey).toULongLong() - 1;
    for (; window < last; ++window) {
        file.beginGroup(windowGroup(window + 1));
        std::map<QString, QVariant> values;
        for (const QString& key : file.allKeys())
            values[key] = file.value(key);
        file.endGroup();
        file.remove(windowGroup(window));
        file.beginGroup(windowGroup(window));
        for (const auto& [key, value] : values)
            file.setValue(key, value);
        file.endGroup();
    }
    file.remove(windowGroup(last));
    file.setValue(countKey, qulonglong(last));
}

} // namespace Ostrel
