/*
 * Supplies the default behavior for every function that an export filter doesn't have to
 * implement. A filter that overrides only the pure virtual functions writes image data but offers
 * no settings, reading or event markers. Several defaults belong together, so a filter that adds a
 * feature must override the query as well as the functions behind it.
 */
#include "interfaces/export_filter.h"

namespace Lumetra {

ExportFilter::ExportFilter() = default;
ExportFilter::~ExportFilter() = default;

void ExportFilter::reserved17() {}
bool ExportFilter::hasSettingsDialog() {
    return false;
}
bool ExportFilter::showSettingsDialog(QWidget*) {
    return true;
}
bool ExportFilter::canCalculateRequiredSpace() {
    return true;
}
// Without a data type, when only times are written, a frame needs no space.
unsigned ExportFilter::bytesPerFrame(Common::DataTypeHandle dataType) {
    return dataType ? dataType->getSize(false) : 0;
}
bool ExportFilter::createInstances(const QString&, const std::vector<Common::DataTypeHandle>&,
                                   const std::vector<Common::Conversion::Sequence>&,
                                   const std::vector<QString>&, const std::vector<FrameSpan>&) {
    return true;
}
bool ExportFilter::clearInstances() {
    return true;
}
bool ExportFilter::writeTimestamp(QString, std::uint64_t, unsigned) {
    return false;
}
bool ExportFilter::reserved25() {
    return false;
}
int ExportFilter::reserved26() {
    return 1;
}
// The empty list agrees with `getSetting` and `setSetting`, which reject every name.
QList<QString> ExportFilter::settingNames() {
    return {};
}
bool ExportFilter::getSetting(QString, QVariant*, QList<QString>*, QVariant*, QVariant*, QVariant*) {
    return false;
}
bool ExportFilter::setSetting(QString, QVariant) {
    return false;
}
QWidget* ExportFilter::createSettingsWidget(QWidget*) {
    return nullptr;
}
// A format that can read recordings must return true here and also override the reading functions
// below, which otherwise all fail.
bool ExportFilter::supportsReview() {
    return false;
}
bool ExportFilter::openForReading(QString) {
    return false;
}
bool ExportFilter::closeReading() {
    return false;
}
bool ExportFilter::frameNumberAtTime(int, std::uint64_t, std::uint64_t*, std::uint64_t*) {
    return false;
}
bool ExportFilter::frameTime(int, std::uint64_t, std::uint64_t*) {
    return false;
}
Common::FrameHandle ExportFilter::readFrame(int, std::uint64_t) {
    return {};
}
// The handle itself is null, not a handle to an empty list, so callers must check it before use.
ExportFilter::CameraDataList ExportFilter::cameraData() {
    return {};
}
bool ExportFilter::updateCameraData(CameraDataHandle) {
    return false;
}
bool ExportFilter::supportsEventMarkers() {
    return false;
}
bool ExportFilter::addEventMarker(const std::uint64_t&, QString) {
    return false;
}
bool ExportFilter::removeEventMarker(const std::uint64_t&) {
    return false;
}
bool ExportFilter::removeEventMarkerNamed(QString) {
    return false;
}
bool ExportFilter::eventMarkers(EventMarkers&) {
    return false;
}
bool ExportFilter::wantsCameraData() {
    return false;
}
bool ExportFilter::setCameraData(boost::shared_ptr<std::vector<Common::CompressionInfoHandle>>) {
    return false;
}
// A format that stores only times has to override this.
bool ExportFilter::needsImageData() {
    return true;
}
bool ExportFilter::reserved47() {
    return false;
}
void* ExportFilter::reserved48() {
    return nullptr;
}
void ExportFilter::reserved49() {}
void ExportFilter::reserved50(bool) {}
bool ExportFilter::reserved51(boost::shared_ptr<void>) {
    return true;
}

} // namespace Lumetra
