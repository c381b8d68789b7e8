/*
 * Fills a table of function pointers from a driver's module, and checks on the way that the module
 * is a camera driver at all. The type check comes first, then the two required functions, then the
 * optional ones.
 */
#include "application/engine/hosting/driver_functions.h"

#include "application/engine/hosting/module_library.h"
#include "common/system/raise.h"

QString DriverFunctions::load(const QString& path) {
    Ostrel::ModuleLibrary library;
    if (!library.load(path))
        Common::raise(Common::text("Module \"", path.toStdString(), "\" failed to load!\n",
                                   library.errorString().toStdString()));

    DeviceDriver::QvGetFilterType getType;
    DeviceDriver::QvGetFilterLabel getLabel;
    // The label function is never called here. It only has to be exported.
    if (!library.resolve("qvGetFilterLabel", getLabel) || !library.resolve("qvGetFilterType", getType))
        return "qvGetFilterLabel or qvGetFilterType not exported";
    const QString type = QString::fromUtf16(DeviceDriver::filterType);
    // Exceptions from the type query become the returned message, so a throw from this method
    // means that the library didn't load.
    try {
        if (Ostrel::moduleText(getType) != type)
            return "Filter type is not: \"" + type + '"';
    } catch (...) {
        return QString::fromStdString(Common::currentExceptionText());
    }
    // `sdOpen` may already be set when a later check fails, so callers must go by the returned
    // text and not by the fields.
    if (!library.resolve("sdOpen", sdOpen))
        return "sdOpen is not implemented!";
    if (!library.resolve("sdClose", sdClose))
        return "sdClose is not implemented!";

    // The results are ignored from here on because these functions are optional. Callers must test
    // each pointer before use.
    library.resolve("qvGetErrorString", qvGetErrorString);
    library.resolve("sdGetConfig", sdGetConfig);
    library.resolve("sdSetConfig", sdSetConfig);
    library.resolve("sdShowDialog", sdShowDialog);
    library.resolve("sdEmbedDialog", sdEmbedDialog);
    library.resolve("sdGetFlags", sdGetFlags);
    library.resolve("sdGetPingPongInfo", sdGetPingPongInfo);
    library.resolve("sdPrepareRecord", sdPrepareRecord);
    library.resolve("sdPrepareRecordEx", sdPrepareRecordEx);
    library.resolve("sdRecordFrame", sdRecordFrame);
    library.resolve("sdRecordFrameEx", sdRecordFrameEx);
    library.resolve("sdEndRecord", sdEndRecord);
    library.resolve("sdNotify", sdNotify);
    library.resolve("sdGeneralControl", sdGeneralControl);
    return {};
}
