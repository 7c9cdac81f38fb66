/*
 * Shows the three name fields of a report and stores names in two places: the lists in an ini file
 * common to the installation, the user's own last names in a personal one. The table `parts`
 * drives the fields: the constructor makes one for each entry in turn, so m_fields and `parts`
 * share an index. Buttons beside a field change the common file first, and the box follows only
 * when the file was written. Older names must be taken over before the lists are read.
 */
#include "printing/report/ReportNames.h"

#include <QComboBox>
#include <QFile>
#include <QFocusEvent>
#include <QHBoxLayout>
#include <QLineEdit>

#include "core/Config.h"
#include "core/IniFile.h"
#include "core/Texts.h"
#include "printing/report/IconButton.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"

namespace {

// The order matters: AreGiven, OfUser and KeepForUser address the observer as 0, and the latter
// two the institution as 2. The member pointer lets Names and SetNames run over the fields in a
// loop.
constexpr struct {
    const char *name, *label, *caption;  ///< `name` is that of the field, and of its list in the files
    QString ReportText::*text;
} parts[] = {{"cbObserver", "lbObserver", "Observer", &ReportText::observer},
             {"cbVerPhysician", "lbVerifier", "Verifier", &ReportText::verifier},
             {"cbInstitution", "lbInstitution", "Institution", &ReportText::institution}};
const QString ownSection = QStringLiteral("Report");

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

// A click that brings the cursor in marks the name, as Tab does, so that the next one replaces it.
class NameEdit : public QLineEdit {
protected:
    void focusInEvent(QFocusEvent* event) override {
        QLineEdit::focusInEvent(event);
        const bool isClicked = event->reason() == Qt::MouseFocusReason;
        if (isClicked) selectAll();  // a right click changes no selection afterwards
        // A click from another window arrives after the window has given its last field the focus again.
        m_isEntered = isClicked || event->reason() == Qt::ActiveWindowFocusReason;
    }
    // The flag holds for one release only. A selection of two letters or more, drawn with the
    // mouse, stays, and later clicks place the cursor as usual.
    void mouseReleaseEvent(QMouseEvent* event) override {
        QLineEdit::mouseReleaseEvent(event);
        // A hand that trembles while it clicks selects a letter.
        if (std::exchange(m_isEntered, false) && selectedText().size() < 2) selectAll();
    }

private:
    // True from a focus that came by mouse or with the window until the next release of the mouse.
    bool m_isEntered = false;
};

IniFile listFile() {
    return IniFile(TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "StructuredReport.ini");
}

// Takes over the names of an older installation, then deletes their file.
void takeOlderNames() {
    QFile older(TConfig::GetInstance()->GetInfo()->InstallDir() + "ReportObservers.cfg");
    if (!older.open(QFile::ReadOnly)) return;
    IniFile file = listFile();
    for (const QString& name : DecodeFileText(older.readAll()).split('\n'))
        if (!name.trimmed().isEmpty()) file.WriteString(parts[0].name, name.trimmed(), {});
    // The old file goes only when its names have arrived in the new one. Otherwise the next window
    // tries again.
    if (file.UpdateFile()) older.remove();
}

void addName(QComboBox* box) {
    const QString name = box->currentText().trimmed();
    // The comparison is exact, so "Clinic" and "clinic" are two entries. A new name stands at the
    // end of the box until the next window sorts the list.
    if (name.isEmpty() || box->findText(name) >= 0) return;
    IniFile file = listFile();
    file.WriteString(box->objectName(), name, {});
    if (file.UpdateFile()) box->addItem(name);
}

void removeName(QComboBox* box) {
    const int entry = box->findText(box->currentText().trimmed());
    if (entry < 0) return;
    IniFile file = listFile();
    file.DeleteKey(box->objectName(), box->itemText(entry));
    if (!file.UpdateFile()) return;
    box->removeItem(entry);
    // removeItem can move the box on to another entry, whose name would then stand in the report.
    box->setEditText({});
}

}  // namespace

ReportNames::ReportNames() : m_missing(MakeLabel("danger")) {
    takeOlderNames();
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 12, 16, 4);
    layout->setSpacing(0);
    auto* row = new QHBoxLayout;
    row->setSpacing(16);
    for (const auto& part : parts) row->addLayout(MakeList(part.name, part.label, part.caption), 1);
    layout->addLayout(row);
    layout->addWidget(m_missing);
    // The hidden message keeps its place in the layout, so the fields do not jump when it appears.
    QSizePolicy keepsRoom = m_missing->sizePolicy();
    keepsRoom.setRetainSizeWhenHidden(true);
    m_missing->setSizePolicy(keepsRoom);
    m_missing->hide();
}

QLayout* ReportNames::MakeList(const char* name, const char* label, const char* caption) {
    auto* box = new QComboBox;
    box->setObjectName(name);
    box->setProperty("translated", false);
    box->setLineEdit(new NameEdit);
    // Enter in the field would otherwise add the typed name to the box. Only the button does that,
    // together with the file.
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setMaxVisibleItems(30);
    QStringList names = listFile().ReadSection(name);
    names.sort(Qt::CaseInsensitive);
    box->addItems(names);
    // A box that gets its first entries selects one of them. Without this a report would begin
    // with a name that nobody has chosen.
    box->setCurrentIndex(-1);
    auto* add = MakeIconButton("", "add", text("ReportKeepName", "Keep this name in the list"));
    auto* remove = MakeIconButton("", "remove", text("ReportForgetName", "Take this name from the list"));
    connect(box, &QComboBox::editTextChanged, this, &ReportNames::Changed);
    connect(add, &QToolButton::clicked, this, [box] { addName(box); });
    connect(remove, &QToolButton::clicked, this, [box] { removeName(box); });
    m_fields << box;
    auto* layout = new QHBoxLayout;
    layout->setSpacing(4);
    layout->addLayout(MakeField(label, caption, box), 1);
    layout->addWidget(add, 0, Qt::AlignBottom);
    layout->addWidget(remove, 0, Qt::AlignBottom);
    return layout;
}

ReportText ReportNames::Names() const {
    ReportText report;
    // Trimmed, so that a stray blank neither counts as a name nor makes the report look changed.
    for (int i = 0; i < m_fields.size(); ++i) report.*parts[i].text = m_fields[i]->currentText().trimmed();
    return report;
}

void ReportNames::SetNames(const ReportText& report) {
    for (int i = 0; i < m_fields.size(); ++i) m_fields[i]->setEditText(report.*parts[i].text);
}

void ReportNames::SetEditable(bool editable) {
    for (QComboBox* field : m_fields) field->setEnabled(editable);
    for (QToolButton* button : findChildren<QToolButton*>()) button->setVisible(editable);
}

// Marks all the missing names, but message and cursor go to the first. With an observer given and
// the institution empty, a verified report marks the institution and shows the second message; an
// unverified one needs the observer alone and passes.
bool ReportNames::AreGiven(bool isVerified) {
    QComboBox* first = nullptr;
    for (QComboBox* field : isVerified ? m_fields : m_fields.first(1)) {
        if (!field->currentText().trimmed().isEmpty()) continue;
        Mark(field, "marked", true);
        if (!first) first = field;
    }
    if (!first) return true;
    m_missing->setText(
        first == m_fields[0]
            ? text("ReportNoObserver", "Please name the observer.")
            : text("ReportNoVerifier", "A verified report names who verified it, and the institution."));
    m_missing->show();
    first->setFocus();
    return false;
}

void ReportNames::ForgetMissing() {
    m_missing->hide();
    for (QComboBox* field : m_fields) Mark(field, "marked", false);
}

// The verifier's name is not kept, since it signs the report, and computers are shared.
ReportText ReportNames::OfUser() {
    const IniFile own(TConfig::GetInstance()->GetInfo()->GetPersonalIniPath());
    ReportText report;
    report.observer = own.ReadString(ownSection, parts[0].name);
    report.institution = own.ReadString(ownSection, parts[2].name);
    return report;
}

void ReportNames::KeepForUser(const ReportText& report) {
    IniFile own(TConfig::GetInstance()->GetInfo()->GetPersonalIniPath());
    own.WriteString(ownSection, parts[0].name, report.observer);
    own.WriteString(ownSection, parts[2].name, report.institution);
    own.UpdateFile();
}
