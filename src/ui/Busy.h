#pragma once

class QWidget;

/// Whether the user is in the middle of something that must not be disturbed: a question or menu is open, or
/// a mouse button is down. Also true when a question has just been closed and the code that waits for its
/// answer has not gone on yet.
bool UserIsBusy();

/// Whether keys write into the widget: a field, an editable list or a counter.
bool TakesText(const QWidget* widget);

/// Call before a window opens by itself: it would get the words that somebody is typing, and take a blank as
/// its answer. Returns when no key was pressed for a while, or at once after Enter, a shortcut or a click,
/// which may have asked for the window. Notices keys only after WatchTyping, which the application object
/// calls.
void WaitForTyping();
void WatchTyping();

/// Marks a window that carries out what the user has confirmed in it. Calls of other programs do not close
/// such a window.
void SetWorking(QWidget* window, bool isWorking);
bool IsWorking(const QWidget* window);
