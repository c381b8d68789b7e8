#include "software/file_export_filters/common_qt/export_settings_store.h"

#include <QDataStream>

namespace {
constexpr qint32 magic = 12;
constexpr quint16 version = 1;
} // namespace

ExportSettingsStore::ExportSettingsStore(const QList<Setting>& settings) : m_settings(settings) {
    load({});
}

void ExportSettingsStore::load(const QByteArray& block) {
    QDataStream stream(block);
    qint32 storedMagic = 0;
    quint16 storedVersion = 0;
    stream >> storedMagic >> storedVersion;
    const bool known = storedMagic == magic && storedVersion <= version;

    std::lock_guard lock(m_mutex);
    m_values.clear();
    for (const Setting& setting : m_settings) {
        QVariant& value = m_values[setting.name] = setting.defaultValue;
        if (!known)
            continue;
        // What is missing at the end of a block counts as 0.
        if (value.type() == QVariant::Bool) {
            bool stored = false;
            stream >> stored;
            value = stored;
        } else {
            qint32 stored = 0;
            stream >> stored;
            value = stored;
        }
    }
}

void ExportSettingsStore::save(QByteArray* block) const {
    QDataStream stream(block, QIODevice::WriteOnly);
    stream << magic << version;
    std::lock_guard lock(m_mutex);
    for (const Setting& setting : m_settings) {
        const QVariant value = m_values.value(setting.name);
        if (setting.defaultValue.type() == QVariant::Bool)
            stream << value.toBool();
        else
            stream << qint32(value.toInt());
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
    std::lock_guard lock(m_mutex);
    m_values[name] = value;
    return true;
}
