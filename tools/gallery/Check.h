#pragma once

#include <QStringList>

class QWidget;

/// What is wrong with a window that is shown, a line each: texts that do not fit, controls that the keyboard
/// or a screen reader cannot find, access keys that stand twice in a menu.
QStringList CheckWindow(QWidget* window);
