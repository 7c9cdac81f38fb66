#pragma once

#include <QString>

class QWidget;

/// Asks where and how a picture is to be saved. Resolution and overlay stay chosen between two uses.
class TExportDialog {
public:
    enum Resolution { Visible = 1, Native = 2 };

    /// The one instance of the program.
    static TExportDialog& GetInstance();

    /// False when the user cancels. `FileName` is proposed. The caller asks before a file is replaced.
    bool Execute(QWidget* owner, const QString& FileName = {});

    /// The chosen file. Its ending says how to write it: one of those that the dialog offers.
    QString FileName() const { return m_fileName; }
    Resolution ResolutionSelection() const { return FResolutionSelection; }
    bool ShowOverlay() const { return FShowOverlay; }
    void SetShowOverlay(bool Value) { FShowOverlay = Value; }

private:
    TExportDialog() = default;

    QString m_fileName;
    QString m_folder;  ///< folder of the picture saved last
    Resolution FResolutionSelection = Visible;
    bool FShowOverlay = true;
};
