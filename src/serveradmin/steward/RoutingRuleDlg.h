#pragma once

#include "serveradmin/model/DcmRoutingList.h"
#include "ui/NyForm.h"

class CCaptionTable;
class CListBox;
class CNumberEdit;
class QLineEdit;

/// Enters or changes one routing rule.
class CRoutingRuleDlg : public TNyCustomForm {
    Q_OBJECT
public:
    /// Without a rule an empty one with the usual port, for which a transfer syntax is still to be chosen.
    CRoutingRuleDlg(const CCaptionTable& captions, const DcmRoutingRule* rule, QWidget* AOwner);

    /// What was entered; good after Accepted.
    DcmRoutingRule Rule() const;

    void UpdateLanguage() override {}
    void accept() override;

private:
    const CCaptionTable& m_captions;
    QLineEdit *m_filter, *m_title, *m_host;
    CNumberEdit* m_port;
    CListBox* m_syntax;
};
