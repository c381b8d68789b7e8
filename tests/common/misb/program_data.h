#pragma once

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

/// A separate program data folder with a "misb.ini". It exists as long as this object.
class ProgramData {
public:
    ProgramData() { qputenv("XDG_DATA_HOME", m_folder.path().toLocal8Bit()); }
    ~ProgramData() { qunsetenv("XDG_DATA_HOME"); }

    QString path() const { return m_folder.path(); }
    void write(const QByteArray& text) const {
        QDir(path()).mkpath("Ventrock/MISB");
        QFile file(ini());
        file.open(QIODevice::WriteOnly);
        file.write(text);
    }
    std::string read() const {
        QFile file(ini());
        file.open(QIODevice::ReadOnly);
        return file.readAll().toStdString();
    }

private:
    QString ini() const { return path() + "/Ventrock/MISB/misb.ini"; }

    const QTemporaryDir m_folder;
};
