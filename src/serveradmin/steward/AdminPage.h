#pragma once

#include <QWidget>

class CAdminSheet;
class DcmConfiguration;

/// Base of the pages of Steward's window. A page shows values of the sheet's configuration and writes back
/// what the user has changed when the sheet is closed with OK.
class CAdminPage : public QWidget {
public:
    /// `title` is the number of the page's caption.
    CAdminPage(CAdminSheet* sheet, int title);

    int TitleCaption() const { return m_title; }

    virtual void SetCaptions() = 0;
    /// Enables the controls that can be used now. With `load` they first take the configuration's values.
    virtual void UpdateControls(bool /*load*/) {}
    /// Called when the user has gone to the page from another one.
    virtual void OnSetActive() {}
    /// False, after a message, when the page cannot be left as it is.
    virtual bool OnKillActive() { return true; }
    virtual void OnApply() {}

protected:
    CAdminSheet* Sheet() const { return m_sheet; }
    DcmConfiguration& Configuration() const;
    QString Caption(int id) const;
    /// Shows a message and moves the focus to the field. Always returns false.
    bool Refuse(const QString& text, QWidget* field = nullptr);

private:
    CAdminSheet* m_sheet;
    int m_title;
};
