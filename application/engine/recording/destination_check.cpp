/*
 * Finds out whether a folder can be written to by creating it and writing a temporary file there.
 * `start` runs `checkFolder` in the background and shares one pending result per folder. `run`
 * waits a limited time for that result, and `problem` turns the outcome, or the lack of one, into
 * a message. The drive of a folder is remembered in the configuration file, so that a missing
 * mount is noticed before anything is created.
 */
#include "application/engine/recording/destination_check.h"

#include "application/engine/blocking_work.h"
#include "application/engine/configuration_file.h"
#include "common/system/raise.h"

#include <QDir>
#include <QStorageInfo>
#include <QTemporaryFile>

#include <map>
#include <mutex>
#include <thread>

namespace Ostrel {

namespace {

constexpr char drivesGroup[] = "Drives";

QString driveKey(const QString& folder) {
    return folder.mid(folder.startsWith('/'));
}

QString driveOf(const QString& folder) {
    QDir existing(folder);
    // The folder may not exist yet, so its nearest existing parent determines the drive.
    while (!existing.exists() && !existing.isRoot())
        existing.setPath(QFileInfo(existing.path()).path());
    return QStorageInfo(existing).rootPath();
}

DestinationCheck::Result checkFolder(const QString& folder, const QString& format) {
    constexpr qint64 minFreeSpace = 200 << 20;
    const std::string path = folder.toStdString();
    // Must come before `mkpath`, which could otherwise create the folder inside the empty mount
    // folder of a missing drive.
    if (const std::string problem = DestinationCheck::driveProblem(folder); !problem.empty())
        return {problem};
    if (!QDir().mkpath(folder))
        return {Common::text("Failed to find or create recording folder \"", path, "\" for format \"",
                             format.toStdString(), '"')};
    // Also write a byte, because a full drive may still have space for an empty file.
    QTemporaryFile file(folder + "/tmpXXXXXX");
    if (file.open() && file.write("x") == 1 && file.flush()) {
        // Some network drives consider the file open for a moment longer and don't delete it. In that case,
        // wait a moment. The destructor of `QTemporaryFile` then tries again.
        if (!file.remove())
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        const QStorageInfo space(folder);
        // With 150 MB left, `problem` stays empty but `isFull` is set. The test of the total size
        // keeps an unknown size from counting as full.
        return {{}, space.bytesTotal() > 0 && space.bytesAvailable() < minFreeSpace};
    }
    // `errno` comes from the failed attempt above, so no other call may be put in between.
    if (errno == ENOSPC || errno == EDQUOT)
        return {Common::text("Drive is full. Nothing can be written to the record folder \"", path, "\"."),
                true};
    return {Common::text("Access is denied to the record folder \"", path,
                         "\" Obtain administrator rights and try again.")};
}

} // namespace

bool DestinationCheck::isFinished(const PendingResult& result) {
    return !result.valid() || result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

std::string DestinationCheck::problem(const PendingResult& result, const QString& folder) {
    if (isFinished(result))
        return result.valid() ? result.get().problem : std::string();
    return Common::text("The drive of \"", folder.toStdString(),
                        "\" doesn't answer. Check its cable or network, or choose another folder.");
}

DestinationCheck::PendingResult DestinationCheck::start(const QString& folder, const QString& format) {
    // A check may wait for an unresponsive drive forever, so there must be only one thread for each folder.
    static auto* const mutex = new std::mutex;
    static auto* const results = new std::map<QString, PendingResult>;
    const std::lock_guard lock(*mutex);
    PendingResult& result = (*results)[folder];
    // A finished result is replaced, so that a later call tests the drive again.
    if (isFinished(result))
        result = Common::runInBackground([folder, format] { return checkFolder(folder, format); }).share();
    return result;
}

std::string DestinationCheck::run(const QString& folder, const QString& format) {
    const PendingResult result = start(folder, format);
    // After a timeout the check keeps running, and the next call for this folder joins it.
    result.wait_for(driveWakeUpTimeout);
    return problem(result, folder);
}

std::string DestinationCheck::driveProblem(const QString& folder) {
    ConfigurationFile drives(drivesGroup);
    const QString key = driveKey(folder);
    const QString known = drives.value(key).toString(), now = driveOf(folder);
    // If "/media/disk" was known and the folder is now on "/", the drive is missing. The added
    // slash keeps "/media/disk2" from counting as below "/media/disk".
    const bool isBelow = known.startsWith(now.endsWith('/') ? now : now + '/');
    if (known != now && isBelow)
        return Common::text("The drive of \"", folder.toStdString(),
                            "\" isn't there. Connect it, or choose the folder anew.");
    // Also reached the first time, when `known` is empty. A missing drive returns earlier, so its
    // entry is kept.
    if (known != now)
        drives.setValue(key, now);
    return {};
}

void DestinationCheck::acceptDrive(const QString& folder) {
    ConfigurationFile(drivesGroup).remove(driveKey(folder));
}

} // namespace Ostrel
