#include "supplementary/devicedrivers/common/embedded_dialog.h"

#include "supplementary/devicedrivers/common/border.h"

using namespace DeviceDriver;

EmbeddedDialog::~EmbeddedDialog() noexcept(false) = default;

extern "C" Q_DECL_EXPORT void* sdEmbedDialog(void* driver, int recreate) {
    return guarded<EmbeddedDialog>(driver, Telling::Message,
                                   [&](EmbeddedDialog& camera) { return camera.embedDialog(recreate); });
}
