#pragma once

#include "ui/NyForm.h"
#include "viewer/hanging/ProtocolDraft.h"
#include "viewer/hanging/SpecificPage.h"

class GeneralPage;
class QLabel;
class QPushButton;
class QTabWidget;
class SetupPage;

/// Edits the protocol file of a study's modalities. The dialog is accepted when the file has changed.
///
/// "Specific" shows a small map of the reader's screen, which can be corrected and saved under a name for
/// studies with the same series. "General" says how all other studies open. "Setup" says which series count
/// as alike, and deletes protocols.
class THangingProtocolForm : public TNyCustomForm {
    Q_OBJECT
public:
    struct Material {
        QString file;
        QString olderFile{};  ///< its protocols can be deleted, but new ones are not saved there
        /// The present screen, with an entry for each series that a protocol can name.
        HangingProtocol layout;
        TStudyInfo study;
        SpecificPage::Pictures pictures{};
        std::optional<StoredProtocol> shown{};  ///< the protocol on the screen
        /// The protocol was made for two monitors and is shown on one, so saving adds an alternative.
        bool isOnOneMonitor = false;
    };
    explicit THangingProtocolForm(const Material& material, QWidget* AOwner = nullptr);

    /// The number of the alternative saved for this study, from 1; 0 when none was saved.
    int Result = 0;
    const HangingProtocol& Saved() const { return m_saved; }  ///< valid when Result is above 0

private:
    enum Page { General, Specific, Setup };

    void makeButtons();
    void showButtons();
    void showSection();
    int shownAlternative() const;
    /// The protocol that "Delete" on the page "Specific" deletes: the study's own, or an older one.
    std::optional<StoredProtocol> protocolOfStudy();
    HangingProtocolFile& fileOf(const StoredProtocol& protocol);
    QString nameOf(const StoredProtocol& protocol);
    QList<const HangingProtocolFile*> files() const;

    bool canSaveSpecific() const;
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
    QString m_section;  ///< the section for studies like this one; empty when they cannot have one
    QString m_modalities;

    QTabWidget* pcMain;
    GeneralPage* m_general;
    SpecificPage* m_specific;
    SetupPage* m_setup;
    QPushButton *btDelete, *btnSave;
    QLabel* m_whatGoes;
};
