#pragma once

#include <QObject>
#include <QPointer>

class ActiveView;
class CommandTable;
class ImageSteps;
class TdView;
class TLightBoxForm;
class TNyForm;
struct ViewerParts;

/// Shows the active view's image large, in a window without frame on any monitor. The window follows the
/// active view, and its wheel and keys step through the images, too.
class LightBox : public QObject {
    Q_OBJECT
public:
    explicit LightBox(const ViewerParts& parts);

private:
    void ShowLightBox();
    void close();
    void placeAtPicture();
    void showImage();
    void showState();

    CommandTable& m_commands;
    ActiveView& m_active;
    ImageSteps& m_steps;
    TNyForm& m_window;
    QPointer<TLightBoxForm> FLightBoxForm;  ///< made on first use
    TdView* m_view = nullptr;               ///< the view in the window
};
