#pragma once

#include <QObject>

class CommandTable;
class Cursor3D;
class ImageSteps;
class MeasurementCommands;
class Navigation;
class QKeyEvent;
class TdView;
class TNyForm;
class ViewPool;
class WindowLevels;

/// All keys while the viewer's window is the active one, wherever the focus is: first a shown document, then
/// the user's own bindings, then the built-in keys. What none of them wants goes its usual way.
class ViewerKeys : public QObject {
    Q_OBJECT
public:
    struct Parts {
        TNyForm& window;
        CommandTable& commands;
        ViewPool& views;
        ImageSteps& steps;
        Navigation& navigation;
        Cursor3D& cursor;
        WindowLevels& windows;
        MeasurementCommands& measurements;
    };
    explicit ViewerKeys(const Parts& parts);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QString useOf(const QKeySequence& key) const;
    bool isActive() const;
    bool lightBoxIsActive() const;
    void returnFrom(QObject* field, int key);
    bool isOurs(const QKeyEvent& event) const;
    bool FormKeyDown(const QKeyEvent& event);
    bool documentKey(const QKeyEvent& event);
    bool boundKey(const QKeyEvent& event);
    bool controlKey(int key);
    bool plainKey(const QKeyEvent& event, int key);
    bool trigger(const char* command);
    void toggleSelection();

    const Parts m_parts;
};
