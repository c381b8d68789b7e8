#pragma once

#include "application/engine/questions.h"

#include <QStringList>

#include <functional>

/// Simulates the user. Gives the answers that the test has set, and keeps all questions and messages.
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

    /// Called before a question is answered.
    std::function<void()> onQuestion;
    bool agrees = true;
    /// Questions that contain this text are answered with "No", even if `agrees` is true.
    QString declines;
    bool aborts = false;
    std::optional<QString> entry;
    std::function<void()> whileTyping;
    QStringList asked;
    /// All texts that progress dialogs have shown.
    QString progress;
};
