/*
 * Fixture base for tests that need the whole program running over a folder that serves as its one
 * review directory; derived tests reach the two managers directly and read logged texts from
 * messages.
 */
#pragma once

#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "tests/application/engine/library/library_folder.h"
#include "tests/application/shell/running_program.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

/// The program with one review directory.
class LibraryTest : public testing::Test, protected LibraryFolder {
protected:
    LibraryTest() {
        becomeReviewDirectory();
        QObject::connect(Ostrel::theApplication.get(), &Ostrel::Application::sigMessageLogged,
                         [this](Ostrel::Application::Status, const QString& text) { messages += text; });
    }

    // Declared before the two references because members are initialised in this order.
    RunningProgram program;
    QStringList messages;
    Ostrel::RecordingsManager& recordings = *Ostrel::theApplication->recordingsManager();
    Ostrel::OperationManager& operations = *Ostrel::theApplication->operationManager();
};
