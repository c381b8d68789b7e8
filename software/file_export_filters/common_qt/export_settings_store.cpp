/*
 * Keeps the values of an export filter under their names and converts them to and from a block of
 * bytes. The block starts with a magic number and a version, followed by the bare values without
 * names or types. `load` and `save` therefore both walk through `m_settings`, whose order and
 * default types define the layout. A mutex guards the values and the listener.
 */
#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <QDataStream>

#include <utility>

namespace {
constexpr qint32 magic = 12;
constexpr quint16 version = 1;

template <typename Value>
QVariant read(QDataStream& stream) {
    Value value{};
    stream >> value;
    return value;
}
} // namespace

ExportSettingsStore::ExportSettingsStore(const QList<Setting>& settings) : m_settings(settings) {
    for (const Setting& setting : m_settings)
        m_values[setting.name] = setting.defaultValue;
}

void ExportSettingsStore::load(const QByteArray& block) {
    QDataStream stream(block);
    qint32 storedMagic = 0;
    quint16 storedVersion = 0;
    stream >> storedMagic >> storedVersion;
    // An empty block leaves the magic number at 0 and is rejected here, before any value is
    // touched, so the defaults remain. Older versions are accepted.
    if (storedMagic != magic || storedVersion > version)
        return;

    std::lock_guard lock(m_mutex);
    for (const Setting& setting : m_settings) {
        QVariant& value = m_values[setting.name];
        // Values missing at the end of a block are 0 or empty.
        switch (setting.defaultValue.type()) {
        case QVariant::Bool:
            value = read<bool>(stream);
            break;
        case QVariant::Double:
            value = read<double>(stream);
            break;
        case QVariant::String:
            value = read<QString>(stream);
            break;
        default:
            value = read<qint32>(stream);
        }
    }
}

void ExportSettingsStore::save(QByteArray* block) const {
    QDataStream stream(block, QIODevice::WriteOnly);
    stream << magic << version;
    std::lock_guard lock(m_mutex);
    for (const Setting& setting : m_settings) {
        const QVariant value = m_values.value(setting.name);
        // The type of the default decides, not that of the current value. A value set with another
        // type is thus still written in the form that `load` expects.
        switch (setting.defaultValue.type()) {
        case QVariant::Bool:
            stream << value.toBool();
            break;
        case QVariant::Double:
            stream << value.toDouble();
            break;
        case QVariant::String:
            stream << value.toString();
            break;
        default:
            stream << qint32(value.toInt());
        }
    }
}

bool ExportSettingsStore::get(const QString& name, QVariant* value, QVariant* defaultValue) const {
    std::lock_guard lock(m_mutex);
    const auto found = m_values.find(name);
    if (found == m_values.end())
        return false;
    *value = *found;
    if (defaultValue)
        for (const Setting& setting : m_settings)
            if (setting.name == name)
                *defaultValue = setting.defaultValue;
    return true;
}

QVariant ExportSettingsStore::value(const QString& name) const {
    std::lock_guard lock(m_mutex);
    return m_values.value(name);
}

bool ExportSettingsStore::set(const QString& name, const QVariant& value) {
    std::function<void()> listener;
    {
        std::lock_guard lock(m_mutex);
        // `exchange` stores the new value and returns the old one, so setting an equal value
        // doesn't notify. An unknown name is added to the map, but `save` doesn't write it.
        if (std::exchange(m_values[name], value) != value)
            listener = m_listener;
    }
    // Called after the lock is released, so the listener can use the store without a deadlock.
    if (listener)
        listener();
    return true;
}

void ExportSettingsStore::onChanged(std::function<void()> listener) {
    std::lock_guard lock(m_mutex);
    m_listener = std::move(listener);
}
