/*
 * Runs a GenApi command from a push button and watches it until it ends. `write` starts the
 * command and a timer, which calls `checkCompletion` every 10 ms until the command is done, fails
 * to respond or takes too long. The running timer itself is the mark of a pending command.
 */
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/genicam_camera.h"

#include <QPushButton>

GenApiCommandControl::GenApiCommandControl(const GenApi::CCommandPtr& node,
                                           const GenApiWidgetOptions& options, QWidget* parent)
    : GenApiWidget(node.node(), options, parent), m_command(node), m_button(new QPushButton(label())) {
    m_button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    m_polling.setInterval(10);
    connect(&m_polling, &QTimer::timeout, this, &GenApiCommandControl::checkCompletion);
    begin(m_button);
    connect(m_button, &QPushButton::clicked, this, &GenApiCommandControl::updateNode);
}

bool GenApiCommandControl::isEditable() const {
    return !m_polling.isActive() && GenApiWidget::isEditable();
}

void GenApiCommandControl::writeFeature() {
    if (!camera())
        m_command->Execute();
    else if (!camera()->executeCommand(m_command))
        throw GenICam_3_1::AccessException(
            "The user set \"Default\" can't be overwritten. Choose another one.");
}

void GenApiCommandControl::write() {
    if (!attempt([this] { writeFeature(); })) {
        emit error(writingProblem());
        return;
    }
    m_sinceStart.start();
    // Must run before `showKnown`, because `isEditable` depends on the timer.
    m_polling.start();
    showKnown();
    // A command that is already done needn't wait for the first tick.
    checkCompletion();
}

void GenApiCommandControl::checkCompletion() {
    constexpr int timeout = 3000;
    bool isDone = false;
    const bool hasResponded = attempt([&] { isDone = m_command->IsDone(); });
    // A failed query ends the polling at once, a command that is still running only after 3
    // seconds.
    if (hasResponded && !isDone && m_sinceStart.elapsed() <= timeout)
        return;
    // Stopped before the signals are emitted, so that receivers no longer find the command
    // pending.
    m_polling.stop();
    showKnown();
    if (isDone)
        emit written(this);
    else
        emit error(hasResponded ? "Command failed to terminate" : writingProblem());
}
