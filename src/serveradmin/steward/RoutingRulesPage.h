#pragma once

#include "serveradmin/steward/AdminPage.h"

class QPushButton;
class QTableView;

/// The routing rules in their order. They are checked, and given to the configuration, when the window is
/// closed with OK.
class CAdminPageRoutingRules : public CAdminPage {
public:
    explicit CAdminPageRoutingRules(CAdminSheet* sheet);

    void SetCaptions() override;
    void UpdateControls(bool load) override;
    void OnApply() override;

private:
    class Model;

    void Add();
    void Edit();
    void Delete();
    /// The selected row; -1 unless exactly one is selected.
    int SelectedRow() const;

    Model* m_rules;
    QTableView* m_list;
    QPushButton *m_add, *m_edit, *m_delete;
};
