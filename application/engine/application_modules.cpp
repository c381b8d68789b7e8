/*
 * Lists the installed modules with their file names and labels, and describes the settings of
 * conversion filters. `modules` scans the folder of a type and asks `moduleLabel` for each name,
 * which may read a description file or create a filter. Only the list of file filters is kept for
 * later calls.
 */
#include "application/engine/application_impl.h"
#include "application/engine/hosting/compression_filter.h"
#include "application/engine/hosting/data_conversion_wrapper.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "application/engine/hosting/module_library.h"
#include "common/system/general_exception.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

namespace {

/// Returns the module's name as users see it.
QString moduleLabel(Application::ModuleType type, const QString& module) {
    // A driver without a description gets an empty label. In the default case, the label comes
    // from the file name alone: "My_Format.dll" becomes "My Format".
    switch (type) {
    case Application::DeviceDriver:
        return Application::driverName(module);
    case Application::CompressionFilter:
        return ::CompressionFilter(0, module, nullptr).label();
    default:
        return QString(module).replace('_', ' ').remove(".dll");
    }
}

} // namespace

QList<QPair<QString, QString>> Application::modules(ModuleType type) const {
    if (type == FileFilter && m_impl->fileFilters)
        return *m_impl->fileFilters;
    QList<QPair<QString, QString>> modules;
    for (const QFileInfo& file : modulesIn(moduleFolder(type))) {
        const QString name = storedModuleName(file.fileName());
        // Caught for each module, so that one that can't be loaded is left out and the others are
        // still listed.
        try {
            modules.append({name, moduleLabel(type, name)});
        } catch (const Common::GeneralException&) {
            // The error was logged where it was thrown.
        }
    }
    if (type == FileFilter)
        m_impl->fileFilters = modules;
    return modules;
}

Bastra::Set<Bastra::String> Application::conversionFilters() const {
    return Bastra::DataConversionWrapper::listFilters(moduleFolder(ConversionFilter));
}

Common::Setting::MetaDataMap Application::conversionFilterSettingsInfo(const Bastra::String& name) const {
    const auto host = boost::make_shared<GenericConversionFilterImpl>(nullptr);
    // The wrapper is a temporary that lives until the end of the statement, so the filter is set
    // up just for this question.
    return Bastra::DataConversionWrapper(Common::Conversion::Step(name), moduleFolder(ConversionFilter), host,
                                         nullptr)
        .settingsInfo();
}

} // namespace Ostrel
