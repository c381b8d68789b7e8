#pragma once

#include <QProcess>

#include <stdexcept>

/// Runs a network camera on this computer (network_camera.py) until this object is destroyed. Code that
/// includes this header must define NETWORK_CAMERA as the path of the script.
class TestNetworkCamera {
public:
    /// `commandPrefix` is put in front of the command that starts the camera, for example to run it in
    /// another network namespace.
    explicit TestNetworkCamera(const QStringList& options = {}, const QByteArray& address = "127.0.0.1",
                               const QString& commandPrefix = {})
        : m_options(options), m_address(address), m_commandPrefix(commandPrefix) {
        start();
    }
    ~TestNetworkCamera() { end(); }

    int port() const { return m_port; }
    /// Returns the URL of the camera's stream. `user` may include a password.
    QByteArray url(const QByteArray& user = {}) const {
        return "rtsp://" + (user.isEmpty() ? user : user + '@') + m_address + ':' +
               QByteArray::number(m_port) + "/cam";
    }

    void end() {
        m_process.kill();
        m_process.waitForFinished();
    }
    /// Starts the camera. After `end`, it uses the same port as before.
    void start() {
        QStringList command = m_commandPrefix.split(' ', Qt::SkipEmptyParts);
        command << "/usr/bin/python3" << NETWORK_CAMERA << "--address" << m_address << "--port"
                << QString::number(m_port) << m_options;
        m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        const QString program = command.takeFirst();
        m_process.start(program, command);
        if (!m_process.waitForReadyRead(20'000))
            throw std::runtime_error("The network camera doesn't start.");
        m_port = m_process.readLine().toInt();
    }

private:
    const QStringList m_options;
    const QByteArray m_address;
    const QString m_commandPrefix;
    int m_port = 0;
    QProcess m_process;
};
