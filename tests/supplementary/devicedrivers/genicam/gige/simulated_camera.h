#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/gige/gige_port.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/wait_for.h"

#include <QProcess>
#include <QStringList>

#include <csignal>
#include <stdexcept>

/// A camera that we didn't write: the simulated one from the package aravis-tools, with the address
/// 10.78.0.2. Its MAC address is 0 until it is set.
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

    /// Waits until the camera responds, and sets its MAC address to `key`. Returns false if it doesn't
    /// respond.
    bool waitAndSetMacAddress(std::uint64_t key, CameraServices& services) const {
        GigePort port({QHostAddress("10.78.0.2"), QHostAddress("10.78.0.1"), "ve0", {}}, services);
        return waitFor([&] {
            try {
                GigeRegister::write(port, GigeRegister::MacHigh, std::uint32_t(key >> 32));
                GigeRegister::write(port, GigeRegister::MacLow, std::uint32_t(key));
                return true;
            } catch (const GenICam_3_1::NoResponseException&) {
                return false;
            }
        });
    }
    void setFrozen(bool isFrozen) { kill(pid_t(m_process.processId()), isFrozen ? SIGSTOP : SIGCONT); }

private:
    QProcess m_process;
};
