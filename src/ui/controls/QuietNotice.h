#pragma once

#include <QString>

class QWidget;

/// A few words that go by themselves, at the lower edge of `area` and in the middle of `beside`, which lies
/// in it. They take neither keys nor mouse from what is below them. A newer notice takes their place.
void TellQuietly(QWidget* area, const QWidget* beside, const QString& text, int milliseconds = 3000);
