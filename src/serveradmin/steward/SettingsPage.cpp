/*
 * Turns a table of SettingRows into a grid of controls and carries values between them and the
 * configuration. The constructor creates a Field per control, or one per group of radio buttons,
 * whose read and show functions hide the kind of widget. SetCaptions fills in the texts, which are
 * collected in m_texts while the controls are built. UpdateControls(true) must run before OnApply,
 * because a field counts as changed when it differs from what it held after loading. OnKillActive
 * checks the entries.
 */
#include "serveradmin/steward/SettingsPage.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QRadioButton>
#include <algorithm>

#include "serveradmin/model/ConfigurationKeys.h"
#include "serveradmin/steward/Fields.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr int columns = 4;

/// Makes a button as high as the field beside it in the same line.
void alignWithField(QAbstractButton* button, const SettingRow& row) {
    // A row of full width has no field beside it and keeps its natural height.
    if (row.span == columns) return;
    QLineEdit field;
    field.ensurePolished();
    button->setMinimumHeight(field.sizeHint().height());
}

// Without a name of its own, "server/general@port" gives "port". A row with neither name nor key
// gives an empty string.
QString nameOf(const SettingRow& row) {
    return row.name ? QString::fromLatin1(row.name) : QString::fromLatin1(row.key).section('@', 1);
}

// Splits "server/general@port" into "server", "general" and "port". A null key does not give three
// parts, so the result is null and loading and applying skip the field.
const ConfigurationKey* findKey(const char* key) {
    const QStringList parts = QString::fromLatin1(key).replace('@', '/').split('/');
    return parts.size() == 3
               ? FindConfigurationKey(parts[0].toStdString(), parts[1].toStdString(), parts[2].toStdString())
               : nullptr;
}

QVariant toVariant(const std::string& value) {
    return QString::fromStdString(value);
}
QVariant toVariant(bool value) {
    return value;
}
// Also takes uint16_t values, since promotion to int is preferred to conversion to bool.
QVariant toVariant(int value) {
    return value;
}

void fromVariant(const QVariant& from, std::string& value) {
    value = from.toString().toStdString();
}
void fromVariant(const QVariant& from, bool& value) {
    value = from.toBool();
}
void fromVariant(const QVariant& from, int& value) {
    value = from.toInt();
}
// Needs its own overload because a uint16_t cannot bind to int&. The cast keeps only 16 bits, so
// 65536 would become 0; the limits of the control have to prevent that.
void fromVariant(const QVariant& from, uint16_t& value) {
    value = uint16_t(from.toInt());
}

}  // namespace

CSettingsPage::CSettingsPage(CAdminSheet* sheet, int title, const QList<SettingRow>& rows)
    : CAdminPage(sheet, title) {
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(16);
    grid->setVerticalSpacing(10);
    for (int column = 0; column < columns; ++column) grid->setColumnStretch(column, 1);
    // The order of the table is the order on the page. The field named by enabledBy may come
    // later, as it is looked up only in UpdateControls.
    for (const SettingRow& row : rows) Place(*grid, row);
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(16, 16, 16, 16);
    whole->addLayout(grid);
    whole->addStretch(1);
}

// Places a control to the right of the last one, or in the next line when the present one is full.
void CSettingsPage::Place(QGridLayout& grid, const SettingRow& row) {
    // With two columns taken, a span of 3 gives 5, so the row starts a new line and the two
    // columns stay empty.
    if (m_column + row.span > columns) {
        ++m_line;
        m_column = 0;
    }
    if (row.kind == SettingRow::Heading || row.kind == SettingRow::Note) {
        const bool isNote = row.kind == SettingRow::Note;
        QLabel* heading = MakeLabel(isNote ? "note" : "heading");
        heading->setWordWrap(isNote);
        if (m_line > 0) heading->setContentsMargins(0, 8, 0, 0);
        m_texts.emplace_back(row.text, heading);
        grid.addWidget(heading, m_line, m_column, 1, row.span);
    } else if (row.kind == SettingRow::Radio) {
        grid.addWidget(AddRadio(row), m_line, m_column, 1, row.span, Qt::AlignBottom);
    } else {
        QWidget* control = AddControl(row);
        // AddControl has just appended this field. The reference holds only until m_fields grows
        // again.
        Field& field = m_fields.back();
        // A list without a label is part of the line above it, and uses the text of that line.
        if (row.text.isEmpty()) m_texts.emplace_back(m_texts.back().first, field.control);
        // A check box carries its own text, so it gets no label above it.
        if (row.kind == SettingRow::Check || row.text.isEmpty()) {
            grid.addWidget(control, m_line, m_column, 1, row.span, Qt::AlignBottom);
        } else {
            // The label is created empty and gets its text in SetCaptions. It must be the first
            // item of the layout.
            QLayout* both = MakeField({}, {}, control);
            field.label = qobject_cast<QLabel*>(both->itemAt(0)->widget());
            // The buddy is the field's control, not the widget that also holds the "..." button,
            // so SetCaptions gives the accessible name to the edit itself.
            field.label->setBuddy(field.control);
            m_texts.emplace_back(row.text, field.label);
            grid.addLayout(both, m_line, m_column, 1, row.span, Qt::AlignBottom);
        }
    }
    m_column += row.span;
}

QWidget* CSettingsPage::AddControl(const SettingRow& row) {
    Field field{.row = row, .key = findKey(row.key)};
    switch (row.kind) {
        case SettingRow::Check:
            MakeCheck(field);
            break;
        case SettingRow::Number:
            MakeNumber(field);
            break;
        case SettingRow::List:
            MakeList(field);
            break;
        default:
            MakeText(field);
    }
    field.control->setObjectName(nameOf(row));
    QWidget* whole = row.choose ? WithButton(field) : field.control;
    // The read and show functions capture the widget, not the Field, so they stay valid when the
    // field is moved.
    m_fields.push_back(std::move(field));
    return whole;
}

// The first button of a name creates the field and its group; later ones only join the group.
// Value 2 of an attribute "port" gets the object name "port2".
QWidget* CSettingsPage::AddRadio(const SettingRow& row) {
    auto* button = new QRadioButton;
    alignWithField(button, row);
    button->setObjectName(nameOf(row) + QString::number(row.value));
    m_texts.emplace_back(row.text, button);
    // Fields are matched by name, not by whole key, so two keys with the same attribute would
    // share a group unless a row has its own name.
    auto field = std::find_if(m_fields.begin(), m_fields.end(),
                              [&](const Field& other) { return nameOf(other.row) == nameOf(row); });
    if (field == m_fields.end()) {
        auto* group = new QButtonGroup(this);
        // checkedId() is -1 while nothing is chosen, so the values of radio buttons must not be
        // negative.
        const auto read = [group] {
            return group->checkedId() < 0 ? QVariant() : QVariant(group->checkedId());
        };
        // A value without a button leaves the choice as it was. Since UpdateControls then reads
        // the control back, this does not count as a change.
        const auto show = [group](const QVariant& value) {
            if (QAbstractButton* chosen = group->button(value.toInt())) chosen->setChecked(true);
        };
        // Emitted for clicks but not for setChecked(), so loading a value does not call
        // UpdateControls again.
        connect(group, &QButtonGroup::idClicked, this, [this] { UpdateControls(false); });
        m_fields.push_back({.row = row,
                            .key = findKey(row.key),
                            .control = button,
                            .group = group,
                            .read = read,
                            .show = show});
        field = std::prev(m_fields.end());
    }
    field->group->addButton(button, row.value);
    return button;
}

void CSettingsPage::MakeCheck(Field& field) {
    auto* box = new QCheckBox;
    alignWithField(box, field.row);
    m_texts.emplace_back(field.row.text, box);
    connect(box, &QCheckBox::clicked, this, [this] { UpdateControls(false); });
    field.control = box;
    field.read = [box] { return box->isChecked(); };
    field.show = [box](const QVariant& value) { box->setChecked(value.toBool()); };
}

// Needs a row with a valid key, because the limits come from it. The row's own lowest is not
// applied here but in IsComplete.
void CSettingsPage::MakeNumber(Field& field) {
    auto* number = new CNumberEdit;
    const int lowest = field.key->lower, highest = field.row.highest ? field.row.highest : field.key->upper;
    field.control = number;
    field.read = [number] { return number->value(); };
    field.show = [number, lowest, highest](const QVariant& value) {
        // A value from the file is shown even if it could not be entered.
        number->setRange(std::min(lowest, value.toInt()), std::max(highest, value.toInt()));
        number->setValue(value.toInt());
    };
}

void CSettingsPage::MakeText(Field& field) {
    auto* edit = new QLineEdit;
    edit->setReadOnly(field.row.kind == SettingRow::FixedText);
    if (field.row.kind == SettingRow::AETitle) AcceptAETitle(edit);
    field.control = edit;
    field.read = [edit] { return edit->text(); };
    field.show = [edit](const QVariant& value) {
        edit->setText(value.toString());
        // Shows the beginning of a text that is longer than the field.
        edit->setCursorPosition(0);
    };
}

void CSettingsPage::MakeList(Field& field) {
    auto* list = new CListBox;
    for (const SettingChoice& choice : field.row.choices)
        list->addItem(QString::fromLatin1(choice.name), choice.value);
    field.control = list;
    field.read = [list] { return list->currentData(); };
    // An unknown value gives index -1, so nothing is selected and read() returns an invalid value.
    // The stored one stays until the user picks an entry.
    field.show = [list](const QVariant& value) { list->setCurrentIndex(list->findData(value)); };
}

// Works only for rows whose control is a QLineEdit, and needs its object name to be set already.
// The callback is copied because the field passed in is about to be moved.
QWidget* CSettingsPage::WithButton(const Field& field) {
    auto* edit = qobject_cast<QLineEdit*>(field.control);
    auto* button = new QPushButton("...");
    button->setObjectName(edit->objectName() + "Choose");
    connect(button, &QPushButton::clicked, this, [choose = field.row.choose, edit] { choose(edit); });
    m_texts.emplace_back(field.row.text, button);
    auto* both = new QWidget;
    auto* line = new QHBoxLayout(both);
    line->setContentsMargins(0, 0, 0, 0);
    line->addWidget(edit, 1);
    line->addWidget(button);
    return both;
}

QString CSettingsPage::TextOf(const SettingText& text) const {
    return text.key ? TNyLocalize::Localize(text.key, text.english) : Caption(text.caption);
}

void CSettingsPage::SetCaptions() {
    for (const auto& [text, widget] : m_texts) {
        const QString caption = TextOf(text);
        // Labels pass their text on to their buddy as its accessible name. A "..." button keeps
        // its face and, like a list without a label, gets only the accessible name.
        if (auto* label = qobject_cast<QLabel*>(widget)) {
            label->setText(caption);
            if (label->buddy()) label->buddy()->setAccessibleName(caption);
        } else if (auto* button = qobject_cast<QAbstractButton*>(widget); button && button->text() != "...") {
            button->setText(caption);
        } else {
            widget->setAccessibleName(caption);
        }
    }
    // Items were added in the order of the choices, so the index fits both. Those with a fixed
    // name are left alone.
    for (const Field& field : m_fields) {
        auto* list = qobject_cast<QComboBox*>(field.control);
        for (int i = 0; list && i < field.row.choices.size(); ++i)
            if (!field.row.choices[i].name) list->setItemText(i, TextOf(field.row.choices[i].text));
    }
}

CSettingsPage::Field& CSettingsPage::FieldOf(const QString& name) {
    const auto field = std::find_if(m_fields.begin(), m_fields.end(),
                                    [&](const Field& other) { return nameOf(other.row) == name; });
    // Checked only in debug builds; in a release build a wrong name would dereference end().
    Q_ASSERT(field != m_fields.end());
    return *field;
}

void CSettingsPage::UpdateControls(bool load) {
    for (Field& field : m_fields) {
        if (!load || !field.key) continue;
        std::visit([&](auto* value) { field.show(toVariant(*value)); }, field.key->value(Configuration()));
        // Read back from the control rather than taken from the configuration, so that a value it
        // cannot show is not mistaken for an edit.
        field.shown = field.read();
    }
    // A second loop, because the controlling field may come later in the table and must already
    // show its new value. Only that value counts, not whether the controlling field is itself
    // enabled.
    for (Field& field : m_fields) {
        if (!field.row.enabledBy) continue;
        const bool enabled = FieldOf(field.row.enabledBy).read() == field.row.enabledWhen;
        field.control->setEnabled(enabled);
        if (field.label) field.label->setEnabled(enabled);
    }
}

bool CSettingsPage::IsComplete(const Field& field) {
    // The user could not correct a disabled control, so it never keeps the page open.
    if (!field.control->isEnabled()) return true;
    if (const auto* number = qobject_cast<CNumberEdit*>(field.control);
        number && (!number->hasAcceptableInput() || number->value() < field.row.lowest))
        return Refuse(
            FillPlaceholders(TNyLocalize::Localize("StewardNumberRange", "Enter a number from %d to %d!"),
                             {QString::number(std::max(number->minimum(), field.row.lowest)),
                              QString::number(number->maximum())}),
            field.control);
    // Spaces alone count as no entry, and so does a list without a selection.
    if (!field.row.missing || !field.read().toString().trimmed().isEmpty()) return true;
    return Refuse(Caption(field.row.missing), field.control);
}

bool CSettingsPage::OnKillActive() {
    // Stops at the first field that is refused, so the user gets one message at a time, in table
    // order.
    return std::all_of(m_fields.begin(), m_fields.end(),
                       [this](const Field& field) { return IsComplete(field); });
}

void CSettingsPage::OnApply() {
    for (Field& field : m_fields) {
        if (!field.key || !field.IsTouched()) continue;
        const QVariant entered = field.read();
        std::visit([&](auto* value) { fromVariant(entered, *value); }, field.key->value(Configuration()));
        // Makes the applied value the new reference, so applying again writes nothing until the
        // control changes.
        field.shown = entered;
    }
}
