#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMap>
#include <QProcess>

/// The real program, with its own home folder.
class Program : public QProcess {
public:
    explicit Program(const QString& home, const QStringList& arguments = {},
                     const QMap<QString, QString>& variables = {}) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("HOME", home);
        environment.insert("XDG_RUNTIME_DIR", home);
        environment.insert("QT_QPA_PLATFORM", "offscreen");
        for (auto variable = variables.begin(); variable != variables.end(); ++variable)
            environment.insert(variable.key(), variable.value());
        setProcessEnvironment(environment);
        setProcessChannelMode(ForwardedErrorChannel);
        start(OSTREL_PROGRAM, arguments);
        waitForStarted();
    }
    ~Program() override {
        kill();
        waitForFinished();
    }
};

inline QString configuration(const QString& home) {
    return home + "/Documents/Ventrock/Ostrel/Config/configuration.ini";
}

/// Prepares a home folder in which no wizard waits for a click.
inline void prepareHome(const QString& home, const QByteArray& settings = {}) {
    QFile file(configuration(home));
    QDir().mkpath(QFileInfo(file).path());
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("[Application]\nUseCameraWizard=false\n" + settings);
}

/// Returns true when the last step of a new user's first start is done.
inline bool hasStarted(const QString& home) {
    QFile file(configuration(home));
    return file.open(QFile::ReadOnly) && file.readAll().contains("FileSinkSettings\\1\\");
}
