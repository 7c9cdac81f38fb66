#pragma once

#include <QObject>

class CommandTable;
class TdView;
class TNyForm;
class ViewDisplay;
class ViewPool;
struct ViewerParts;

/// Updates other views and tiles after a change in one. They show the change when they have the same series
/// or, with the scope "Image", the same image. Each keeps a window that was chosen in it.
void RefreshOtherViews(const ViewPool& views, const TdView& changed);

/// Commands for the picture of the active view: colours, flips and turns, zoom and filters, each with its
/// menu.
class PictureCommands : public QObject {
    Q_OBJECT
public:
    explicit PictureCommands(const ViewerParts& parts);

private:
    void addColours(CommandTable& commands);
    void addTurns(CommandTable& commands);
    void addZoom(CommandTable& commands);
    void addFilters(CommandTable& commands);

    TdView& shown() const;  ///< the active view, or its active tile
    ViewDisplay& display() const;
    bool hasPicture() const;
    bool hasOwnColours() const;
    void flip(bool leftAndRight);
    void turn(int degrees);  ///< clockwise, from the present angle on
    void changed() const;

    TNyForm& m_window;
    ViewPool& m_views;
};
