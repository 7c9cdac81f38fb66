#pragma once

#include <QStringList>

class QWidget;

/// What is wrong with a window on the screen, a line for each fault: texts that do not fit, controls that the
/// keyboard or a screen reader cannot find, access keys that a menu has twice.
QStringList CheckWindow(QWidget* window);
