#pragma once

#include <QString>

class QWidget;

/// Shows a few words that disappear by themselves, at the lower edge of `area` and in the middle of `beside`,
/// a widget in `area`. What is below them still gets keys and mouse. A newer notice replaces the one before.
void TellQuietly(QWidget* area, const QWidget* beside, const QString& text, int milliseconds = 3000);
