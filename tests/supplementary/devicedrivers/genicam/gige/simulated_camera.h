#pragma once

#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"

#include <QProcess>
#include <QStringList>

#include <csignal>
#include <stdexcept>

/// A camera that isn't ours: the simulated one of the package aravis-tools, at 10.78.0.2. Its hardware
/// address is 0 until it is given one.
class SimulatedCamera {
public:
    SimulatedCamera() {
        const CameraNetwork& network = *CameraNetwork::instance();
        network.runAtCameraSide("ip address add 10.78.0.2/24 dev ve1 2>/dev/null");
        QStringList command = QString(network.cameraSidePrefix()).split(' ', Qt::SkipEmptyParts);
        command << "arv-fake-gv-camera-0.8"
                << "-i"
                << "10.78.0.2"
                << "-s"
                << "GV01";
        const QString program = command.takeFirst();
        m_process.setProcessChannelMode(QProcess::ForwardedChannels);
        m_process.start(program, command);
        if (!m_process.waitForStarted())
            throw std::runtime_error("The simulated camera doesn't start.");
    }
    ~SimulatedCamera() {
        setFrozen(false);
        m_process.kill();
        m_process.waitForFinished();
        CameraNetwork::instance()->runAtCameraSide("ip address del 10.78.0.2/24 dev ve1");
    }

    void setFrozen(bool isFrozen) { kill(pid_t(m_process.processId()), isFrozen ? SIGSTOP : SIGCONT); }

private:
    QProcess m_process;
};
