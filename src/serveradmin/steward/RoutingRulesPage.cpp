/*
 * Shows the routing rules in a table and lets the user add, edit and delete them. The table model
 * holds its own copy of the rules: UpdateControls fills it from the configuration, the buttons
 * change only the copy, and OnApply writes it back. Until then the configuration keeps its old
 * rules. Each change of the selection runs UpdateControls again, without loading, to switch the
 * buttons.
 */
#include "serveradmin/steward/RoutingRulesPage.h"

#include <QAbstractTableModel>
#include <QHeaderView>
#include <QPushButton>
#include <QTableView>
#include <QVBoxLayout>

#include "serveradmin/steward/AdminSheet.h"
#include "serveradmin/steward/RoutingRuleDlg.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"

// Holds the page's copy of the rules, one row for each. Every change goes through a method that
// also notifies the view, so m_rules must not be changed in another way, or the table and its
// selection no longer fit the data.
class CAdminPageRoutingRules::Model : public QAbstractTableModel {
public:
    using QAbstractTableModel::QAbstractTableModel;

    const std::vector<DcmRoutingRule>& Rules() const { return m_rules; }

    void Load(const std::vector<DcmRoutingRule>& rules) {
        beginResetModel();
        m_rules = rules;
        endResetModel();
    }
    void Append(const DcmRoutingRule& rule) {
        // The new row gets the number that is now the row count: with three rows, 0 to 2, it
        // becomes row 3. The count has to be read before the rule is added.
        beginInsertRows({}, rowCount(), rowCount());
        m_rules.push_back(rule);
        endInsertRows();
    }
    void Replace(int row, const DcmRoutingRule& rule) {
        m_rules[size_t(row)] = rule;
        emit dataChanged(index(row, 0), index(row, columnCount() - 1));
    }
    void Remove(int row) {
        beginRemoveRows({}, row, row);
        m_rules.erase(m_rules.begin() + row);
        endRemoveRows();
    }
    void SetHeaders(const QStringList& headers) {
        m_headers = headers;
        emit headerDataChanged(Qt::Horizontal, 0, columnCount() - 1);
    }

    // A valid parent is a cell, and cells of a flat table have no rows below them.
    int rowCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : int(m_rules.size());
    }
    // Has to agree with the texts in data and with the captions that SetCaptions passes. A larger
    // number would make data read past the end of its array.
    int columnCount(const QModelIndex& = {}) const override { return 5; }

    QVariant data(const QModelIndex& index, int role) const override {
        if (!index.isValid()) return {};
        // The tooltip repeats the text of the cell, which helps where a column is too narrow for
        // it.
        if (role != Qt::DisplayRole && role != Qt::ToolTipRole) return {};
        const DcmRoutingRule& rule = m_rules[size_t(index.row())];
        const std::string texts[] = {rule.filteraet, rule.aetitle, rule.host, std::to_string(rule.port),
                                     TransferSyntaxName(rule.syntax)};
        return QString::fromStdString(texts[index.column()]);
    }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
        return orientation == Qt::Horizontal && role == Qt::DisplayRole ? QVariant(m_headers.value(section))
                                                                        : QVariant();
    }

private:
    std::vector<DcmRoutingRule> m_rules;
    QStringList m_headers;
};

CAdminPageRoutingRules::CAdminPageRoutingRules(CAdminSheet* sheet)
    : CAdminPage(sheet, 43),
      m_rules(new Model(this)),
      m_list(new QTableView),
      m_add(new QPushButton),
      m_edit(new QPushButton),
      m_delete(new QPushButton) {
    m_list->setObjectName("rules");
    m_list->setProperty("framed", true);
    m_list->setModel(m_rules);
    SetUpTable(m_list);
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_list->setWordWrap(false);
    m_list->horizontalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
    m_list->horizontalHeader()->setSectionResizeMode(m_rules->columnCount() - 1, QHeaderView::Stretch);

    auto* buttons = new QHBoxLayout;
    for (const auto& [button, name, run] :
         {std::tuple(m_add, "add", &CAdminPageRoutingRules::Add),
          std::tuple(m_edit, "edit", &CAdminPageRoutingRules::Edit),
          std::tuple(m_delete, "delete", &CAdminPageRoutingRules::Delete)}) {
        button->setObjectName(name);
        connect(button, &QPushButton::clicked, this, run);
        buttons->addWidget(button);
    }
    buttons->addStretch(1);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    layout->addWidget(m_list, 1);
    layout->addLayout(buttons);

    connect(m_list, &QTableView::doubleClicked, this, &CAdminPageRoutingRules::Edit);
    // Passes false because true would load the rules from the configuration again and drop what
    // the user has changed so far.
    connect(m_list->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this] { UpdateControls(false); });
}

void CAdminPageRoutingRules::SetCaptions() {
    m_rules->SetHeaders({Caption(4301), Caption(4302), Caption(4303), Caption(4304), Caption(4305)});
    m_list->setAccessibleName(Caption(43));
    m_add->setText(Caption(4306));
    m_edit->setText(Caption(4307));
    m_delete->setText(Caption(4308));
}

void CAdminPageRoutingRules::UpdateControls(bool load) {
    if (load) m_rules->Load(Configuration().routing.rules);
    // Needed after loading too: a model reset clears the selection without a selectionChanged
    // signal, so the buttons would otherwise stay enabled with no row selected.
    m_edit->setEnabled(SelectedRow() >= 0);
    m_delete->setEnabled(SelectedRow() >= 0);
}

// The table allows several selected rows, but editing and deleting work on one. Two selected rows
// therefore give -1, just as none does.
int CAdminPageRoutingRules::SelectedRow() const {
    const QModelIndexList rows = m_list->selectionModel()->selectedRows();
    return rows.size() == 1 ? rows.first().row() : -1;
}

void CAdminPageRoutingRules::Add() {
    CRoutingRuleDlg dialog(Sheet()->Captions(), nullptr, m_rules->Rules(), this);
    if (dialog.ShowModal() != QDialog::Accepted) return;
    m_rules->Append(dialog.Rule());
    // Selecting the new row also enables the Edit and Delete buttons, through selectionChanged.
    m_list->selectRow(m_rules->rowCount() - 1);
}

void CAdminPageRoutingRules::Edit() {
    const int row = SelectedRow();
    // A double click gets here without the Edit button, so the selection has to be tested again.
    if (row < 0) return;
    std::vector<DcmRoutingRule> others = m_rules->Rules();
    // The rule being edited is taken out of the comparison. Otherwise the dialog would refuse it
    // as a duplicate of itself when sender and title stay the same.
    others.erase(others.begin() + row);
    CRoutingRuleDlg dialog(Sheet()->Captions(), &m_rules->Rules()[size_t(row)], others, this);
    if (dialog.ShowModal() == QDialog::Accepted) m_rules->Replace(row, dialog.Rule());
}

void CAdminPageRoutingRules::Delete() {
    const int row = SelectedRow();
    if (row < 0) return;
    const DcmRoutingRule& rule = m_rules->Rules()[size_t(row)];
    const QString named = QString::fromStdString(rule.filteraet + " - " + rule.aetitle);
    if (ShowMessage(this, {.text = Caption(4309),
                           .details = named,
                           .type = QMessageBox::Warning,
                           .buttons = QMessageBox::Yes | QMessageBox::No}) == QMessageBox::Yes)
        m_rules->Remove(row);
}

// Gives the rules to the configuration. One that is refused is reported and left out, and its row stays. The
// first rule switches auto-routing on.
void CAdminPageRoutingRules::OnApply() {
    DcmRoutingList& routing = Configuration().routing;
    // Unchanged rules are not cleared and added again, and so bring no messages.
    if (routing.rules == m_rules->Rules()) return;
    // Has to be read before Clear. Going from no rules to one accepted rule switches auto-routing
    // on; going from one to two leaves the switch as the user has set it, and so does a first rule
    // that is refused.
    const bool hadNone = routing.rules.empty();
    routing.Clear();
    for (const DcmRoutingRule& rule : m_rules->Rules())
        if (!routing.AddRule(rule.filteraet, rule.aetitle, rule.host, rule.port, rule.syntax))
            ShowMessage(this,
                        {.text = QString::fromStdString(routing.GetError()), .type = QMessageBox::Warning});
    if (hadNone && !routing.rules.empty()) Configuration().autorouting.general.enabled = true;
}
