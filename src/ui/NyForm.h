#pragma once

#include <QDialog>
#include <QElapsedTimer>
#include <QMessageBox>
#include <QPointer>
#include <QTimer>

class CommandTable;
struct TFormSizePos;
class TLogger;
class TNyInfo;

/// Base of all windows.
///
/// A derived class calls `UpdateLanguage();` at the end of its constructor. A TNyForm then calls
/// `FormCreate();`, too. Base constructors cannot do this, since they would not reach overridden functions.
///
/// The objectName, which names the form in language files and "ShortCuts.ini", is the class name without "T"
/// unless it is set.
///
/// Enter presses the focused button, else the button marked by setDefault(true), else nothing.
class TNyCustomForm : public QDialog {
    Q_OBJECT
public:
    explicit TNyCustomForm(QWidget* AOwner = nullptr, Qt::WindowFlags flags = {});
    ~TNyCustomForm() override;

    /// Shows the form and waits for its end. Returns QDialog::Accepted or Rejected, or what done() was given.
    /// Tests answer by PreparedAnswers.
    virtual int ShowModal();
    /// Sets all texts in the present language; called again when the language changes. Forms that build texts
    /// at run time override it and call the inherited one first.
    virtual void UpdateLanguage();
    /// The window's commands; made at the first call.
    CommandTable* Commands();

    void CenterInRect(const QRect& WindowRect);
    void CenterOnMonitorFromPoint(const QPoint& APoint);
    void CenterOnMonitorFromMousePosition();
    /// Brings the form into the work area: no taller than it, and centred unless it lies wholly on one
    /// monitor.
    void EnsureVisibleDimensions(const QRect& MonitorWorkarea);
    /// The client area on the screen, for another form's CenterInRect.
    QRect GetAbsoluteClientRect() const;

    /// Enables or disables every control in `Parent`.
    void ToggleControls(QWidget* Parent, bool Value);
    /// Undoes DisableControlsExcept: what was disabled before for another reason stays so.
    void EnableControls();
    /// Only the listed controls, and what they hold, can be used afterwards.
    void DisableControlsExcept(const QList<QWidget*>& ExcludedControls);

    /// The waiting cursor of the whole program. Not counted: the last call wins.
    static void SetCursorBusy();
    static void SetCursorDefault();

    /// Whether Escape closes the form. Dialogs start with true, main windows with false.
    void SetCloseOnEscape(bool Value) { m_closeOnEscape = Value; }

    /// Shows a message in front of this form and returns the button. ShowMessage (MessageDialog.h) has more
    /// options.
    QMessageBox::StandardButton ShowMessageDialog(
        const QString& Text, const QString& Caption, QMessageBox::Icon DlgType,
        QMessageBox::StandardButtons Buttons,
        QMessageBox::StandardButton DefaultButton = QMessageBox::NoButton, bool TopMost = false);

protected:
    TNyInfo* GetInfo() const;
    TLogger* GetLogger() const;
    void keyPressEvent(QKeyEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void HandleNilMonitorError();

    CommandTable* m_commands = nullptr;
    QList<QPointer<QWidget>> m_disabled;
    bool m_closeOnEscape = true;
};

/// Base of the main windows, which can be resized and come back where they were.
///
/// The stored place is FFormSizePos, an entry of the application's form positions that the form chooses in
/// InitializeVariables; without one nothing is restored or kept. When a monitor goes, its window moves, but
/// the stored place stays: the window returns there with the monitor. A window that stays on top does so only
/// while no dialog blocks it.
class TNyForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TNyForm(QWidget* AOwner = nullptr);
    ~TNyForm() override;

    /// Lets every open form size its own parts again, after the settings for fonts or tool buttons changed.
    static void SettingsChanged();

protected:
    /// Runs the steps below in order. An exception is logged and the form opens in the state that was
    /// reached.
    virtual void FormCreate();
    virtual void InitializeVariables() = 0;
    virtual void InitializeControls() {}
    virtual void RestoreFormSizePos();
    virtual void RestoreWindowState();
    /// For forms that size parts of their own by the settings; called again when these change.
    virtual void UpdateCompProperties() {}
    virtual void SaveFormSizePos();
    virtual void SaveWindowState();
    /// Whether the form was used before and its place is on a screen that is still there.
    bool HasPlace() const;

    bool event(QEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void hideEvent(QHideEvent* event) override;

    TFormSizePos* FFormSizePos = nullptr;

private:
    void ScreensChanged();
    void KeepPlace();
    void ReturnToPlace();

    QTimer m_placeTimer;
    QElapsedTimer m_screensChanged;
    bool m_opensMaximized = false;  ///< whether the program has maximized the window last
    QElapsedTimer m_onScreen;       ///< since the program's last change reached the screen; invalid before
};

/// The log window, which calls of other programs leave open; null without one.
extern TNyForm* LogWindowForm;
