#pragma once

#include <QObject>

class CommandTable;
class Cursor3D;
class ImageSteps;
class MeasurementCommands;
class Navigation;
class QKeyEvent;
class ReadersWork;
class TNyForm;
class ViewPool;
class WindowLevels;

/// Handles all keys while the viewer's window is active, wherever the focus is. An open report comes first
/// and gets all typed text; then a shown document, the user's own bindings, a few keys of this class, and
/// those of the command table. Qt handles all other keys.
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
        ReadersWork& work;
    };
    explicit ViewerKeys(const Parts& parts);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct OwnKey;
    static const OwnKey* ownKey(int code);
    QString useOf(const QKeySequence& key) const;
    bool isActive() const;
    bool lightBoxIsActive() const;
    void leaveMenuBar();
    void returnFrom(QObject* field, int key);
    bool isOurs(const QKeyEvent& event) const;
    QWidget* textField() const;
    static void type(QWidget* text, QEvent* event);
    bool compose(QObject* watched, QEvent* event);
    bool FormKeyDown(const QKeyEvent& event);
    bool documentKey(const QKeyEvent& event);
    void run(const char* command);

    void stop();
    void erase();
    void redo();
    void copy();
    void markImage();
    void markStudy();

    const Parts m_parts;
};
