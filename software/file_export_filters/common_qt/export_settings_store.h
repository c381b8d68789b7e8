#pragma once

#include <QByteArray>
#include <QList>
#include <QMap>
#include <QString>
#include <QVariant>

#include <functional>
#include <mutex>

/// The settings of an export filter with their defaults, and the block of bytes in which the host stores
/// them. Thread-safe.
class ExportSettingsStore {
public:
    /// The default also determines the type: int, bool, double or string.
    struct Setting {
        QString name;
        QVariant defaultValue;
    };

    /// The settings must be in the order of the block. They begin with their defaults.
    explicit ExportSettingsStore(const QList<Setting>& settings);

    /// Changes nothing if the version of the block is unknown.
    void load(const QByteArray& block);
    void save(QByteArray* block) const;

    /// `defaultValue` can be null. Returns false if the name is unknown.
    bool get(const QString& name, QVariant* value, QVariant* defaultValue) const;
    /// Returns an invalid value if the name is unknown.
    QVariant value(const QString& name) const;
    bool set(const QString& name, const QVariant& value);
    /// Sets the function that is called after each change by `set`, on the same thread. It can be empty.
    void onChanged(std::function<void()> listener);

private:
    const QList<Setting> m_settings;
    mutable std::mutex m_mutex;
    /// Protected by `m_mutex`.
    QMap<QString, QVariant> m_values;
    std::function<void()> m_listener;
};
