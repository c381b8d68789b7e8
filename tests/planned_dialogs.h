#pragma once

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QDialog>
#include <QMessageBox>
#include <QProgressDialog>
#include <QTimer>

#include <deque>
#include <functional>

/// Performs the planned actions in the dialogs that open during a test, one action for each dialog. An
/// unexpected dialog is rejected, or answered with the button passed to `onUnexpected`. Progress dialogs are
/// ignored.
class PlannedDialogs {
public:
    using Action = std::function<void(QDialog&)>;

    PlannedDialogs() { waitForNextDialog(); }
    PlannedDialogs(const PlannedDialogs&) = delete;
    PlannedDialogs& operator=(const PlannedDialogs&) = delete;
    ~PlannedDialogs() { EXPECT_THAT(m_actions, testing::IsEmpty()); }

    void plan(const Action& action) { m_actions.push_back(action); }
    void planClick(int button) {
        plan([button](QDialog& dialog) { control<QAbstractButton>(dialog, button)->click(); });
    }
    /// Expects a message box that contains `part`, and presses a button in it.
    void planMessage(const QString& part, QMessageBox::StandardButton button = QMessageBox::Ok) {
        plan([=](QDialog& dialog) {
            const auto* const box = qobject_cast<QMessageBox*>(&dialog);
            EXPECT_TRUE(box && box->text().contains(part)) << part.toStdString();
            press(dialog, button);
        });
    }

    void onUnexpected(QMessageBox::StandardButton button) { m_unexpected = button; }

    template <typename Control>
    static Control* control(const QDialog& dialog, int identifier) {
        return dialog.findChild<Control*>(QString::number(identifier));
    }

private:
    static void press(QDialog& dialog, QMessageBox::StandardButton button) {
        const auto* const box = qobject_cast<QMessageBox*>(&dialog);
        QAbstractButton* const pressed = box ? box->button(button) : nullptr;
        pressed ? pressed->click() : dialog.reject();
    }
    /// Starts a new timer each time, because an action may open the next dialog.
    void waitForNextDialog() {
        QTimer::singleShot(0, &m_context, [this] {
            waitForNextDialog();
            auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!dialog || qobject_cast<QProgressDialog*>(dialog))
                return;
            if (m_actions.empty())
                return press(*dialog, m_unexpected);
            const Action action = m_actions.front();
            m_actions.pop_front();
            action(*dialog);
        });
    }

    QObject m_context;
    std::deque<Action> m_actions;
    QMessageBox::StandardButton m_unexpected = QMessageBox::NoButton;
};
