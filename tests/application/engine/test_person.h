#pragma once

#include "application/engine/questions.h"

#include <QStringList>

#include <functional>

/// Answers as the test says, and keeps what it was asked and told.
struct TestPerson : Ostrel::Questions {
    struct Dialog : Progress {
        explicit Dialog(TestPerson& person) : person(person) {}
        void update(const QString& text, int, int) override {
            if (!person.progress.contains(text))
                person.progress += text;
        }
        bool isCanceled() const override { return person.aborts; }
        TestPerson& person;
    };

    bool ask(const QString&, const QString& text, bool) override {
        asked += text;
        if (onQuestion)
            onQuestion();
        return agrees && (declines.isEmpty() || !text.contains(declines));
    }
    void warn(const QString&, const QString& text) override { asked += text; }
    std::optional<QString> enterText(const QString&, const QString& label, const QString& text) override {
        asked += label + ' ' + text;
        if (whileTyping)
            whileTyping();
        return entry;
    }
    std::unique_ptr<Progress> showProgress(const QString&, const QString&) override {
        return std::make_unique<Dialog>(*this);
    }

    /// Before it answers.
    std::function<void()> onQuestion;
    bool agrees = true;
    /// A part of the question that is answered with no all the same.
    QString declines;
    bool aborts = false;
    std::optional<QString> entry;
    std::function<void()> whileTyping;
    QStringList asked;
    /// All that it told.
    QString progress;
};
