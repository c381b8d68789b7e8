#include "application/engine/recordings.h"

#include "common/system/raise.h"

namespace Ostrel {

namespace {
std::unique_ptr<Recordings> installed;
}

Recordings& Recordings::instance() {
    static Recordings none;
    return installed ? *installed : none;
}

void Recordings::install(std::unique_ptr<Recordings> recordings) {
    installed = std::move(recordings);
}

RecordingKey Recordings::activeRecordingKey() {
    return {};
}
boost::shared_ptr<RecordingInfo> Recordings::activeRecordingInfo() {
    return {};
}
void Recordings::addRecording(const QString&, const boost::shared_ptr<FileSink>&, bool, int) {}
void Recordings::addMemoryRecording(const boost::shared_ptr<MemoryFileSink>&, Common::Timestamp, bool) {}
bool Recordings::closeMemoryRecording() {
    return true;
}
int Recordings::reviewDirectoryIndex(const QString&) {
    return -1;
}
boost::shared_ptr<ReviewClock> Recordings::createReviewClock(bool) {
    Common::raiseUnlogged("Cannot start review because the timeline has no start time");
}
void Recordings::setReviewing(bool) {}

} // namespace Ostrel
