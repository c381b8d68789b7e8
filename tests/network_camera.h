#pragma once

#include <QProcess>

#include <stdexcept>

/// A network camera on this computer, network_camera.py, as long as this lives. Whoever includes it
/// defines NETWORK_CAMERA, the script's path.
class TestNetworkCamera {
public:
    explicit TestNetworkCamera(const QStringList& options = {}) : m_options(options) { start(); }
    ~TestNetworkCamera() { end(); }

    int port() const { return m_port; }
    /// Of its stream; `user` may bring a password along.
    QByteArray url(const QByteArray& user = {}) const {
        return "rtsp://" + (user.isEmpty() ? user : user + '@') + "127.0.0.1:" + QByteArray::number(m_port) +
               "/cam";
    }

    void end() {
        m_process.kill();
        m_process.waitForFinished();
    }
    /// At the same port as before.
    void start() {
        QStringList arguments{NETWORK_CAMERA, "--port", QString::number(m_port)};
        m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        m_process.start("/usr/bin/python3", arguments + m_options);
        if (!m_process.waitForReadyRead(20'000))
            throw std::runtime_error("The network camera doesn't start.");
        m_port = m_process.readLine().toInt();
    }

private:
    const QStringList m_options;
    int m_port = 0;
    QProcess m_process;
};
