#pragma once

#include "ui/NyForm.h"
#include "viewer/hanging/ProtocolDraft.h"
#include "viewer/hanging/SpecificPage.h"

class GeneralPage;
class QLabel;
class QPushButton;
class QTabWidget;
class SetupPage;

/// Edits the protocol file of a study's modalities. Accepted when the file has changed.
///
/// "Specific" shows the reader's screen in small, to be corrected and kept under a name for studies with the
/// same series; "General" says how all others open; "Setup" says which series count as alike, and deletes
/// what is no longer wanted.
class THangingProtocolForm : public TNyCustomForm {
    Q_OBJECT
public:
    struct Material {
        QString file;
        QString olderFile{};     ///< its protocols can be deleted here; new ones do not go there
        HangingProtocol layout;  ///< of the screen: an entry for each series that a protocol can name
        TStudyInfo study;
        SpecificPage::Pictures pictures{};
        std::optional<StoredProtocol> shown{};  ///< on the screen
        bool isOnOneMonitor = false;  ///< made for two monitors, shown on one: saving adds an alternative
    };
    explicit THangingProtocolForm(const Material& material, QWidget* AOwner = nullptr);

    /// Number of the alternative saved for this study, from 1; 0: none.
    int Result = 0;
    const HangingProtocol& Saved() const { return m_saved; }  ///< valid when Result is above 0

private:
    enum Page { General, Specific, Setup };

    void makeButtons();
    void showButtons();
    void showSection();
    int shownAlternative() const;
    /// What "Delete" on page "Specific" takes away: the study's own protocol, or the older one that it has.
    std::optional<StoredProtocol> protocolOfStudy();
    HangingProtocolFile& fileOf(const StoredProtocol& protocol);
    QString nameOf(const StoredProtocol& protocol);
    QList<const HangingProtocolFile*> files() const;

    void saveClick();
    void deleteClick();
    bool saveSpecific();
    void deleteAtOnce(const StoredProtocol& protocol);
    bool isSure(const QString& whatGoes);
    /// Writes the file and closes the window, or says that it could not be written.
    void finish();
    bool write();

    const QStringList Messages;
    const Material m_material;
    HangingProtocolFile m_file;
    std::optional<HangingProtocolFile> m_older;
    ProtocolDraft m_draft;
    HangingProtocol m_saved;
    QString m_section;  ///< for studies like this one; empty: they cannot be told from others
    QString m_modalities;

    QTabWidget* pcMain;
    GeneralPage* m_general;
    SpecificPage* m_specific;
    SetupPage* m_setup;
    QPushButton *btDelete, *btnSave;
    QLabel* m_whatGoes;
};
