#pragma once

#include <QCursor>

/// The pointers of the mouse tools: one table of slots for all views. Slot 0 is the usual arrow. UI thread.
namespace Cursors {

enum Slot {
    Arrow = 0,
    UpDown = 1,
    Magnifier = 2,
    Window = 3,
    Zoom = 4,
    Cross = 5,
    Erase = 6,
    Pan = 7,
    PanPressed = 8,
    Stack = 9,
    Modify = 10,
    MagnifierWindow = 11,
    Text = 12,
};

QCursor Of(int slot);
int SlotOfTool(int tool);

/// Sets the size of the pointers: 32, 48 or 64; anything else counts as 48. Views take the new pointers with
/// the next tool.
void SetSize(int pixels);
/// Gives a slot the picture of another one, in all views. Two equal numbers give the slot its own picture
/// back.
void Replace(int slot, int with);

}  // namespace Cursors
