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
    /// Without a `rule` the dialog begins with an empty one that has the usual port and no compression. A
    /// rule for the same sender and AE title as one of the `others` is refused.
    CRoutingRuleDlg(const CCaptionTable& captions, const DcmRoutingRule* rule,
                    const std::vector<DcmRoutingRule>& others, QWidget* AOwner);

    /// The rule that was entered. Valid after ShowModal has returned Accepted.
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
