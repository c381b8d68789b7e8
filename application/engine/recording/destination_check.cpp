#include "application/engine/recording/destination_check.h"

#include "application/engine/configuration_file.h"
#include "common/system/ask_in_background.h"
#include "common/system/raise.h"

#include <QDir>
#include <QStorageInfo>
#include <QTemporaryFile>

#include <map>
#include <mutex>

namespace Ostrel {

namespace {

QString driveOf(const QString& folder) {
    QDir existing(folder);
    while (!existing.exists() && !existing.isRoot())
        existing.setPath(QFileInfo(existing.path()).path());
    return QStorageInfo(existing).rootPath();
}

/// A drive that is gone may leave the folder behind on which it was mounted: what is written there goes to
/// the system's drive.
class KnownDrive {
public:
    explicit KnownDrive(const QString& folder)
        : m_key(folder.mid(folder.startsWith('/'))), m_drive(driveOf(folder)) {}

    bool isGone() const {
        const QString known = ConfigurationFile(group).value(m_key).toString();
        return known != m_drive && known.startsWith(m_drive.endsWith('/') ? m_drive : m_drive + '/');
    }
    void remember() const {
        ConfigurationFile drives(group);
        if (drives.value(m_key) != m_drive)
            drives.setValue(m_key, m_drive);
    }

private:
    static constexpr char group[] = "Drives";
    const QString m_key;
    const QString m_drive;
};

DestinationCheck::Answer answerOf(const QString& folder, const QString& format) {
    constexpr qint64 keptFree = 200 << 20;
    const std::string path = folder.toStdString();
    const KnownDrive drive(folder);
    if (drive.isGone())
        return {
            Common::text("The drive of \"", path, "\" isn't there. Connect it, or choose another folder.")};
    if (!QDir().mkpath(folder))
        return {Common::text("Failed to find or create recording folder \"", path, "\" for format \"",
                             format.toStdString(), '"')};
    // On a full drive there may be room for an empty one.
    QTemporaryFile file(folder + "/tmpXXXXXX");
    if (file.open() && file.write("x") == 1 && file.flush()) {
        drive.remember();
        const QStorageInfo space(folder);
        return {{}, space.bytesTotal() > 0 && space.bytesAvailable() < keptFree};
    }
    if (errno == ENOSPC || errno == EDQUOT)
        return {Common::text("Drive is full. Nothing can be written to the record folder \"", path, "\"."),
                true};
    return {Common::text("Access is denied to the record folder \"", path,
                         "\" Obtain administrator rights and try again.")};
}

} // namespace

bool DestinationCheck::isAnswered(const Question& question) {
    return !question.valid() || question.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

std::string DestinationCheck::problem(const Question& question, const QString& folder) {
    if (isAnswered(question))
        return question.valid() ? question.get().problem : std::string();
    return Common::text("The drive of \"", folder.toStdString(),
                        "\" doesn't answer. Check its cable or network, or choose another folder.");
}

DestinationCheck::Question DestinationCheck::ask(const QString& folder, const QString& format) {
    // Threads may wait there for ever: one for each folder is enough.
    static auto* const mutex = new std::mutex;
    static auto* const asked = new std::map<QString, Question>;
    const std::lock_guard lock(*mutex);
    Question& question = (*asked)[folder];
    if (isAnswered(question))
        question = Common::askInBackground([folder, format] { return answerOf(folder, format); }).share();
    return question;
}

std::string DestinationCheck::await(const QString& folder, const QString& format) {
    const Question question = ask(folder, format);
    question.wait_for(answerLimit);
    return problem(question, folder);
}

} // namespace Ostrel
