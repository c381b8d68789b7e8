#pragma once

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/camera_settings.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/shell/start_up.h"
#include "application/shell/window_manager.h"
#include "tests/application/engine/stored_setting.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QStringList>

#include <functional>

/// Replies to questions as set by the test, and collects the texts shown to the user.
class TestQuestions : public Ostrel::Questions {
public:
    struct Script {
        bool answer = true;
        std::optional<QString> text;
        /// Called while the user is entering a text, if set.
        std::function<void()> whileEnteringText;
        QString folder;
        QStringList shownTexts;
        /// The texts shown with the icon for critical errors.
        QStringList complaints;
    };
    explicit TestQuestions(Script& script) : m_script(script) {}

    bool ask(const QString&, const QString& text, bool) override {
        m_script.shownTexts += text;
        return m_script.answer;
    }
    void warn(const QString&, const QString& text) override { m_script.shownTexts += text; }
    void complain(const QString& title, const QString& text) override {
        m_script.complaints += text;
        warn(title, text);
    }
    std::optional<QString> enterText(const QString&, const QString& label, const QString&) override {
        m_script.shownTexts += label;
        if (m_script.whileEnteringText)
            m_script.whileEnteringText();
        return m_script.text;
    }
    QString chooseFolder(const QString& title, const QString&) override {
        m_script.shownTexts += title;
        return m_script.folder;
    }
    bool openDocument(const QString& path) override {
        m_script.shownTexts += path;
        return true;
    }

private:
    Script& m_script;
};

/// The program with its windows, for one test. It starts with a new configuration or, if `keepConfiguration`
/// is true, with the existing one.
class RunningProgram {
public:
    explicit RunningProgram(bool keepConfiguration = false) {
        if (!keepConfiguration)
            removeConfiguration();
        Ostrel::theApplication = boost::make_shared<Ostrel::Application>();
        Ostrel::Questions::install(std::make_unique<TestQuestions>(questions));
        Ostrel::initialise();
    }
    ~RunningProgram() {
        windows().closeAllWindows();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        Ostrel::shutDown();
    }
    RunningProgram(const RunningProgram&) = delete;
    RunningProgram& operator=(const RunningProgram&) = delete;

    TestQuestions::Script questions;

    Ostrel::WindowManager& windows() const { return *Ostrel::theApplication->windowManager(); }
    Ostrel::VideoWindow& control() const { return *windows().controlWindow(); }
    Ostrel::CameraManager& cameras() const { return *Ostrel::theApplication->cameraManager(); }

    /// Adds a camera whose driver follows the script of the fake camera `name`.
    Ostrel::CameraKey addCamera(const QString& name) const {
        Ostrel::Camera::Settings settings;
        settings.Name = name;
        settings.DriverModule = "fake_camera.dll";
        settings.DriverModel = name;
        return cameras().addCamera(settings);
    }
    /// Returns the value of a key in the configuration file.
    static QVariant stored(const QString& key) { return storedSetting(key); }
};
