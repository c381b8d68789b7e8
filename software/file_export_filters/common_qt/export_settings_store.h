#pragma once

#include <QByteArray>
#include <QList>
#include <QMap>
#include <QString>
#include <QVariant>

#include <functional>
#include <mutex>

/// An export filter's settings with their defaults, and the block of bytes in which the
/// host keeps them. May be used from any thread.
class ExportSettingsStore {
public:
    /// Its default also gives the type: int, bool, double or text.
    struct Setting {
        QString name;
        QVariant defaultValue;
    };

    /// The settings in the order of the block. They begin with their defaults.
    explicit ExportSettingsStore(const QList<Setting>& settings);

    /// A block that isn't of a known version changes nothing.
    void load(const QByteArray& block);
    void save(QByteArray* block) const;

    /// The default may be null. False for an unknown name.
    bool get(const QString& name, QVariant* value, QVariant* defaultValue) const;
    /// Invalid for an unknown name.
    QVariant value(const QString& name) const;
    bool set(const QString& name, const QVariant& value);
    /// Called after each change by `set`, on its thread; empty: nobody is.
    void onChanged(std::function<void()> listener);

private:
    const QList<Setting> m_settings;
    mutable std::mutex m_mutex;
    /// Guarded by the mutex.
    QMap<QString, QVariant> m_values;
    std::function<void()> m_listener;
};
