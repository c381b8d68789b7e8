/*
 * Finds out whether Quick Sync and NVENC can encode here and turns the result into icon paths and
 * messages. Quick Sync is probed by creating an encoder through a library loaded at run time,
 * NVENC by opening a CUDA device and then the encoder itself. Certain libraries in the program's
 * folder turn the Quick Sync icon to an error even when the hardware is there.
 */
#include "software/file_export_filters/mp4/hardware_probes.h"

#include "common/ffmpeg/hardware.h"
#include "common/misb/qvmisb.h"

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>

#include <dlfcn.h>

namespace Mp4 {

namespace {

const QString good = QStringLiteral(":/icons/status_good.ico");
const QString error = QStringLiteral(":/icons/status_error.ico");

/// Returns the library qvmisb, which is in the program's folder. This module is in a subfolder of it. The
/// library is only needed to look for hardware, and stays open.
void* streamLibrary() {
    // The static makes the search run once. A failed dlopen() is kept as null too, so a library
    // added later is not noticed until the program restarts.
    static void* const library = [] {
        // The address of this function leads dladdr() to the module's own path. For
        // /app/filters/x.so the folder is /app/filters, and the library is sought at
        // /app/filters/../libqvmisb.so.
        Dl_info module{};
        dladdr(reinterpret_cast<void*>(&streamLibrary), &module);
        const QString folder = QFileInfo(QFile::decodeName(module.dli_fname)).path();
        return dlopen(QFile::encodeName(folder + "/../libqvmisb.so").constData(), RTLD_NOW | RTLD_LOCAL);
    }();
    return library;
}

/// Returns the name of a library in the program's folder that would be used instead of the hardware, or
/// nothing.
QString obstacle() {
    for (const char* name : {"libmfxsw64.dll", "libmfxsw32.dll"})
        if (QFile::exists(QCoreApplication::applicationDirPath() + '/' + name))
            return name;
    return {};
}

bool nvidiaThere() {
    return Common::openHardware(AV_HWDEVICE_TYPE_CUDA) != nullptr;
}

} // namespace

bool quickSyncAvailable() {
    void* const library = streamLibrary();
    // The mangled name includes the parameter types bool, int, bool. If that signature changes,
    // dlsym() finds nothing and Quick Sync counts as unavailable.
    const auto create = reinterpret_cast<decltype(&qvCreateEncoder)>(
        library ? dlsym(library, "_Z15qvCreateEncoderbib") : nullptr);
    return create && create(true, 0, false)->implementationKind() == 1;
}

QString quickSyncStatusIcon() {
    return quickSyncAvailable() && obstacle().isEmpty() ? good : error;
}

QString quickSyncStatusText(bool serverHosted) {
    if (serverHosted)
        return "Quick Sync Hardware detected: Rename or remove libmfxsw64.dll \n"
               "from installation directory of Halvrix \n"
               " or export may fail to complete properly.";
    if (!quickSyncAvailable())
        return "No Quick Sync hardware detected: select a different compression method.";
    const QString file = obstacle();
    if (file.isEmpty())
        return "Quick Sync hardware detected";
    return "Quick Sync Hardware detected: Rename or remove " + file +
           " \n(which may be located in the installation directory) \n"
           "from all system directories or export may fail to complete properly.";
}

bool nvencAvailable(bool h265) {
    return nvidiaThere() && Common::encoderOpens(h265 ? "hevc_nvenc" : "h264_nvenc");
}

QString nvencStatusIcon(bool h265) {
    return nvencAvailable(h265) ? good : error;
}

QString nvencStatusText(bool h265) {
    if (nvencAvailable(h265))
        return "NVIDIA drivers and NVENC support detected.";
    // NVENC has failed by now; asking for the device alone tells a missing GPU from drivers that
    // can't encode with the chosen codec.
    if (!nvidiaThere())
        return "No NVIDIA GPU detected.";
    return QStringLiteral("Detected NVIDIA drivers do not support encoding with %1 (NVENC).\n"
                          "Select a different compression method.\n"
                          "You may have to update your NVIDIA drivers to enable support.")
        .arg(h265 ? "H265/HEVC" : "H264");
}

} // namespace Mp4
