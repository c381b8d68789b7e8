/*
 * Passes the host's request for a settings widget to the camera; if that throws, the problem is
 * logged and the host gets null.
 */
#include "supplementary/devicedrivers/common/embedded_dialog.h"

#include "supplementary/devicedrivers/common/call_device.h"

using namespace DeviceDriver;

EmbeddedDialog::~EmbeddedDialog() noexcept(false) = default;

extern "C" Q_DECL_EXPORT void* sdEmbedDialog(void* driver, int recreate) {
    return callDevice<EmbeddedDialog>(driver, ReportStyle::LogMessage,
                                      [&](EmbeddedDialog& camera) { return camera.embedDialog(recreate); });
}
