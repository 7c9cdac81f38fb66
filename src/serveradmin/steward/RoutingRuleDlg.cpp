/*
 * Lets the user enter one routing rule or change an existing one. The constructor builds the
 * fields and fills them, accept checks them when OK is clicked, and Rule reads them afterwards.
 * The dialog works on copies and never changes the caller's rules, so the caller has to fetch the
 * result.
 */
#include "serveradmin/steward/RoutingRuleDlg.h"

#include <QGridLayout>

#include "serveradmin/steward/CaptionTable.h"
#include "serveradmin/steward/Fields.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"

CRoutingRuleDlg::CRoutingRuleDlg(const CCaptionTable& captions, const DcmRoutingRule* rule,
                                 const std::vector<DcmRoutingRule>& others, QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_captions(captions),
      m_others(others),
      m_filter(new QLineEdit),
      m_title(new QLineEdit),
      m_host(new QLineEdit),
      m_port(new CNumberEdit),
      m_syntax(new CListBox) {
    constexpr int defaultPort = 104, highestPort = 65535;
    setObjectName("RoutingRuleDlg");
    setWindowTitle(captions.GetCaption(9201));
    AcceptAETitle(m_filter);
    AcceptAETitle(m_title);
    AcceptHost(m_host);
    m_port->setRange(1, highestPort);
    // Each entry carries its syntax as item data. The constructor and Rule work with this data, so
    // the order of the list does not matter.
    for (const E_TransferSyntax syntax : GetRoutingTransferSyntaxes())
        m_syntax->addItem(QString::fromStdString(TransferSyntaxName(syntax)), int(syntax));

    auto* fields = new QGridLayout;
    fields->setHorizontalSpacing(16);
    fields->setVerticalSpacing(12);
    const auto add = [&](QWidget* field, const char* name, int caption, int line, int column, int span) {
        field->setObjectName(name);
        fields->addLayout(MakeField({}, captions.GetCaption(caption), field), line, column, 1, span);
    };
    add(m_filter, "filteraet", 9202, 0, 0, 2);
    add(m_title, "aetitle", 9203, 1, 0, 2);
    add(m_host, "host", 9204, 2, 0, 1);
    add(m_port, "port", 9205, 2, 1, 1);
    add(m_syntax, "syntax", 9206, 3, 0, 2);
    // Spare width goes to the first column, so the host field grows and the port stays narrow.
    fields->setColumnStretch(0, 1);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", captions.GetCaption(9208)), &QPushButton::clicked, this,
            &QDialog::reject);
    QPushButton* ok = buttons->AddMainButton("btnOK", captions.GetCaption(9207));
    connect(ok, &QPushButton::clicked, this, &CRoutingRuleDlg::accept);
    LayOutDialog(this, fields, buttons);

    if (rule) {
        m_filter->setText(QString::fromStdString(rule->filteraet));
        m_title->setText(QString::fromStdString(rule->aetitle));
        m_host->setText(QString::fromStdString(rule->host));
    }
    m_port->setValue(rule ? rule->port : defaultPort);
    // A new rule sends uncompressed images: every node takes them, and nothing is lost.
    m_syntax->setCurrentIndex(m_syntax->findData(int(rule ? rule->syntax : EXS_LittleEndianExplicit)));
}

// Relies on the checks in accept: without a selected syntax there would be no item data to
// convert. The range of the port field, 1 to 65535, fits into 16 bits.
DcmRoutingRule CRoutingRuleDlg::Rule() const {
    return {.filteraet = m_filter->text().toStdString(),
            .aetitle = m_title->text().toStdString(),
            .host = m_host->text().toStdString(),
            .port = uint16_t(m_port->value()),
            .syntax = E_TransferSyntax(m_syntax->currentData().toInt())};
}

// Stops at the first field that fails, reports it and puts the focus there, so the user sees one
// message for each click on OK. A field with nothing but blanks counts as empty.
void CRoutingRuleDlg::accept() {
    const auto refuse = [this](QWidget* field, int caption) {
        ShowMessage(this, {.text = m_captions.GetCaption(caption), .type = QMessageBox::Critical});
        field->setFocus();
    };
    const QString filter = m_filter->text().trimmed(), title = m_title->text().trimmed();
    // The server compares titles letter by letter, so a wildcard would match no sender.
    if (filter.isEmpty() || filter.contains('*') || filter.contains('?')) return refuse(m_filter, 9209);
    if (title.isEmpty()) return refuse(m_title, 9210);
    if (m_host->text().trimmed().isEmpty()) return refuse(m_host, 9211);
    // Nothing is selected when the rule that was passed in has a syntax that the list does not
    // offer, because findData then returns -1.
    if (m_syntax->currentIndex() < 0) return refuse(m_syntax, 9212);
    // Only the pair counts. Sender A may have rules for B and for C, but a second rule from A to B
    // is refused even if its host or port differs.
    for (const DcmRoutingRule& other : m_others)
        if (filter.toStdString() == other.filteraet && title.toStdString() == other.aetitle)
            return refuse(m_title, 9213);
    TNyCustomForm::accept();
}
