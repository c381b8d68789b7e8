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

    /// The one of this process.
    static CameraNetwork* instance();
    /// Empty: it works. Else why this machine doesn't allow it.
    const QByteArray& problem() const { return m_problem; }

    /// The calling thread lives at the cameras' end from now on.
    void enterCameraSide() const;
    void setPlugged(bool isPlugged) const;
    /// The computer's end is unplugged with its adapter, and plugged in again: the system gives it another
    /// index, and the cameras' end has lost its addresses. False: it failed.
    bool replaceAdapter() const;
    /// A command at the cameras' end; false: it failed.
    bool runAtCameraSide(const QByteArray& command) const;
    /// What a program needs in front of it to run there.
    QByteArray cameraSidePrefix() const;

private:
    void make();
    bool layCable() const;

    QByteArray m_problem;
    /// Keeps the cameras' end.
    pid_t m_keeper = -1;
};
