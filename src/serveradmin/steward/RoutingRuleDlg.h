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
    /// One for the same sender and AE title as one of the others is refused.
    CRoutingRuleDlg(const CCaptionTable& captions, const DcmRoutingRule* rule,
                    const std::vector<DcmRoutingRule>& others, QWidget* AOwner);

    /// What was entered; good after Accepted.
    DcmRoutingRule Rule() const;

    void UpdateLanguage() override {}
    void accept() override;

private:
    const CCaptionTable& m_captions;
    const std::vector<DcmRoutingRule> m_others;
    QLineEdit *m_filter, *m_title, *m_host;
    CNumberEdit* m_port;
    CListBox* m_syntax;
};
