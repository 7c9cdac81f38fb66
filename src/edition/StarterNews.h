#pragma once

/// What the disc viewer tells its starter, in one byte each. The environment variable PELLAM_SIGN names the
/// socket, which is closed when the viewer's process ends.
constexpr char ViewerIsCalled = 1, ViewerIsRunning = 2, ViewerIsShown = 3, ViewerHasClearedUp = 4;

/// With this environment variable a viewer only removes the files that a killed viewer has left, and ends.
constexpr char clearsUp[] = "PELLAM_CLEARS_UP";
