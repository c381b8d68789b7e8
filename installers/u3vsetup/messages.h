#pragma once

#include <QString>

class QWidget;

// These show `text` as plain text, because it can contain camera names, which come from the devices.

void showError(QWidget* parent, const QString& text);
/// Returns true if the user selects "Yes".
bool ask(QWidget* parent, const QString& title, const QString& text);
