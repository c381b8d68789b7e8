#include "application/engine/recording/destination_check.h"

#include "common/system/ask_in_background.h"
#include "common/system/raise.h"

#include <QDir>
#include <QTemporaryFile>

#include <chrono>
#include <map>
#include <mutex>

namespace Ostrel {

namespace {

constexpr std::chrono::seconds answerLimit(5);

enum class Answer { Usable, Missing, Full, Denied };

Answer answerOf(const QString& folder) {
    if (!QDir().mkpath(folder))
        return Answer::Missing;
    // On a full drive there may be room for an empty one.
    QTemporaryFile file(folder + "/tmpXXXXXX");
    if (file.open() && file.write("x") == 1 && file.flush())
        return Answer::Usable;
    return errno == ENOSPC || errno == EDQUOT ? Answer::Full : Answer::Denied;
}

struct Question {
    std::shared_future<Answer> answer;
    std::chrono::steady_clock::time_point until;
};

std::mutex mutex;
/// Those without an answer: one that is late isn't waited for again.
std::map<QString, Question>& questions() {
    static auto* const asked = new std::map<QString, Question>;
    return *asked;
}

Question questionFor(const QString& folder) {
    const std::lock_guard lock(mutex);
    Question& question = questions()[folder];
    const auto isAnswered = [&] {
        return question.answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    };
    // What comes too late tells how it was, not how it is.
    if (!question.answer.valid() || (std::chrono::steady_clock::now() > question.until && isAnswered()))
        question = {Common::askInBackground([folder] { return answerOf(folder); }).share(),
                    std::chrono::steady_clock::now() + answerLimit};
    return question;
}

} // namespace

void DestinationCheck::ask(const QString& folder) {
    questionFor(folder);
}

std::string DestinationCheck::await(const QString& folder, const QString& format) {
    const std::string path = folder.toStdString();
    const Question question = questionFor(folder);
    if (question.answer.wait_until(question.until) != std::future_status::ready)
        return Common::text("The drive of the record folder \"", path, "\" doesn't answer.");
    {
        const std::lock_guard lock(mutex);
        questions().erase(folder);
    }
    switch (question.answer.get()) {
    case Answer::Usable:
        return {};
    case Answer::Missing:
        return Common::text("Failed to find or create recording folder \"", path, "\" for format \"",
                            format.toStdString(), '"');
    case Answer::Full:
        return Common::text("Drive is full. Nothing can be written to the record folder \"", path, "\".");
    case Answer::Denied:
        break;
    }
    return Common::text("Access is denied to the record folder \"", path,
                        "\" Obtain administrator rights and try again.");
}

} // namespace Ostrel
