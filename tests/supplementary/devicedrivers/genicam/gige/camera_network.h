#pragma once

#include <QByteArray>

#include <sys/types.h>

/// A network cable that only this process can use, for tests of GigE Vision. Creating it needs no special
/// rights. The computer's end is the interface "ve0" with the address 10.78.0.1. The cameras' end, "ve1", is
/// where a `CameraPeer` lives.
///
/// Create this object first in `main`, while there is only one thread.
class CameraNetwork {
public:
    static constexpr char interfaceName[] = "ve0";

    CameraNetwork();
    ~CameraNetwork();

    /// Returns the only network of this process.
    static CameraNetwork* instance();
    /// Returns the reason why this machine doesn't allow the network, or an empty string if the network
    /// works.
    const QByteArray& problem() const { return m_problem; }

    /// From now on, the calling thread uses the cameras' end of the cable.
    void enterCameraSide() const;
    void setPlugged(bool isPlugged) const;
    /// Unplugs the computer's network adapter and plugs it in again. The system gives it a different index,
    /// and the cameras' end loses its addresses. Returns false if this fails.
    bool replaceAdapter() const;
    /// Runs a command at the cameras' end. Returns false if it fails.
    bool runAtCameraSide(const QByteArray& command) const;
    /// Returns what must precede a command line, so that the program runs at the cameras' end.
    QByteArray cameraSidePrefix() const;

private:
    void make();
    bool layCable() const;

    QByteArray m_problem;
    /// The process that keeps the cameras' end.
    pid_t m_keeper = -1;
};
