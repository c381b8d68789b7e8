#pragma once

#include <QString>

class QWidget;

// Plain texts: cameras say themselves what they are called.

void showError(QWidget* parent, const QString& text);
/// True: yes.
bool ask(QWidget* parent, const QString& title, const QString& text);
