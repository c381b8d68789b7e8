#pragma once

#include "application/engine/application.h"
#include "tests/application/engine/stored_setting.h"

#include <boost/make_shared.hpp>

#include <QStringList>

#include <mutex>

/// The program's application object for one test, with a new configuration file. Collects the messages that
/// the user would see. Messages from other threads are available as soon as they have been logged.
class RunningApplication {
public:
    RunningApplication() {
        removeConfiguration();
        Ostrel::theApplication = boost::make_shared<Ostrel::Application>();
        QObject::connect(Ostrel::theApplication.get(), &Ostrel::Application::sigMessageLogged,
                         [this](Ostrel::Application::Status, const QString& text) {
                             const std::lock_guard lock(m_mutex);
                             m_messages += text;
                         });
    }
    ~RunningApplication() { Ostrel::theApplication.reset(); }
    RunningApplication(const RunningApplication&) = delete;
    RunningApplication& operator=(const RunningApplication&) = delete;

    Ostrel::Application* operator->() const { return Ostrel::theApplication.get(); }

    QStringList messages() const {
        const std::lock_guard lock(m_mutex);
        return m_messages;
    }

private:
    mutable std::mutex m_mutex;
    QStringList m_messages;
};
