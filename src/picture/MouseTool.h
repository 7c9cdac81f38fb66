#pragma once

/// The numbers by which views know their mouse tools. A tool that measures has the number of its measurement
/// instead (measuring/Measurement.h).
namespace MouseTool {

enum Number {
    Stack = 0,  ///< no tool of the view itself: the viewer pages through the images
    Window = 1,
    WindowFromRegion = 2,
    Magnifier = 3,
    Text = 4,  ///< no tool of the view itself: the import window asks for a text
    ZoomPan = 7,
    Erase = 15,
    Modify = 16,
    Rotate = 19,
};

}  // namespace MouseTool
