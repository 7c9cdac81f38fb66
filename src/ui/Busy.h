#pragma once

class QWidget;

/// Whether somebody is in the middle of something that must not change below the hands: a window asks, a menu
/// is open, a mouse button is down. Also when such a window has just been closed, and what waited for its
/// answer has not gone on yet.
bool UserIsBusy();

/// Fields, but also lists and counters that can be typed into.
bool TakesText(const QWidget* widget);

/// For windows that come up by themselves: they would take the words that somebody is typing, and a blank
/// among them for an answer. Returns when the keys rest; at once after Enter, a shortcut or a click, which
/// may have asked for the window. Knows of keys since WatchTyping, which the application object calls.
void WaitForTyping();
void WatchTyping();

/// A window that carries out what has been confirmed in it. Calls of other programs do not close it.
void SetWorking(QWidget* window, bool isWorking);
bool IsWorking(const QWidget* window);
