/*
 * Lets the user type a text or pick one from a list that is kept in a file, and set a font size.
 * The constructor fills the combo box from the file; the two small buttons change only the entries
 * in the box, and done() writes them back. The caller reads Text() and FontSize() from the form
 * afterwards. A typed text joins the list only through the plus button, not by accepting the
 * dialog.
 */
#include "ui/dialogs/OverlayDialogForm.h"

#include <QComboBox>
#include <QFile>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QSpinBox>
#include <QStringEncoder>
#include <QToolButton>

#include "core/Config.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "platform/SharedFolder.h"
#include "ui/DialogParts.h"

namespace {

constexpr int longestText = 64;

QString listFile() {
    return TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "Annotations.txt";
}

QStringList readList() {
    // Reverses what writeList does: "A\r\nB\r\n" becomes "A\nB\n" and then the two texts A and B.
    // The empty part after the last line break is skipped. A file that cannot be opened gives an
    // empty list.
    QFile file(listFile());
    if (!SharedFolder::open(file, QFile::ReadOnly)) return {};
    return DecodeFileText(file.readAll()).remove('\r').split('\n', Qt::SkipEmptyParts);
}

void writeList(const QStringList& texts) {
    // Closing the dialog without a change leaves the file untouched. This also holds if the file
    // could be read neither at the start nor now, as both lists are then empty.
    if (texts == readList()) return;
    QStringEncoder encoder(QStringConverter::Utf16LE, QStringConverter::Flag::WriteBom);
    try {
        WriteFile(listFile(), encoder(texts.join("\r\n") + "\r\n"));
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("OverlayDialogForm", e);
    }
}

}  // namespace

TOverlayDialogForm::TOverlayDialogForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Input overlay text");
    cbAnnotation = new QComboBox;
    cbAnnotation->setEditable(true);
    // Without this, Enter in the field would add the text to the list.
    cbAnnotation->setInsertPolicy(QComboBox::NoInsert);
    cbAnnotation->lineEdit()->setMaxLength(longestText);
    cbAnnotation->addItems(readList());
    cbAnnotation->setMinimumWidth(260);
    seFontSize = new QSpinBox;
    seFontSize->setRange(1, 99);
    seFontSize->setValue(5);

    auto* plus = MakeSmallButton("PlusBtn1", "add", "Keep this text");
    auto* minus = MakeSmallButton("MinusBtn1", "remove", "Remove this text");
    connect(plus, &QToolButton::clicked, this, &TOverlayDialogForm::PlusBtn1Click);
    connect(minus, &QToolButton::clicked, this, &TOverlayDialogForm::MinusBtn1Click);
    auto* text = new QHBoxLayout;
    text->setSpacing(4);
    text->addLayout(MakeField("Label1", "Enter Annotation:", cbAnnotation), 1);
    text->addWidget(plus, 0, Qt::AlignBottom);
    text->addWidget(minus, 0, Qt::AlignBottom);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(text);
    content->addLayout(MakeField("Label2", "Font Size:", seFontSize));

    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancle", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnOk", "Accept"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
}

QString TOverlayDialogForm::Text() const {
    return cbAnnotation->currentText().trimmed();
}

int TOverlayDialogForm::FontSize() const {
    return seFontSize->value();
}

void TOverlayDialogForm::showEvent(QShowEvent* event) {
    TNyCustomForm::showEvent(event);
    // Filling the box has selected its first entry, so the selection is dropped to begin with an
    // empty field. The font size is not reset and keeps its value when the form is shown again.
    cbAnnotation->setCurrentIndex(-1);
    cbAnnotation->clearEditText();
    cbAnnotation->setFocus();
}

void TOverlayDialogForm::PlusBtn1Click() {
    // Case counts: "Left" and "left" can both be in the list, but neither of them twice.
    if (!Text().isEmpty() && cbAnnotation->findText(Text(), Qt::MatchExactly | Qt::MatchCaseSensitive) < 0)
        cbAnnotation->addItem(Text());
}

void TOverlayDialogForm::MinusBtn1Click() {
    // For a text that is not in the list, findText gives -1, and removeItem ignores that.
    cbAnnotation->removeItem(cbAnnotation->findText(Text(), Qt::MatchExactly | Qt::MatchCaseSensitive));
    // After a removal the box may show a neighbouring entry, so the field is cleared last.
    cbAnnotation->clearEditText();
}

void TOverlayDialogForm::done(int result) {
    // Accept and Cancel both end here, so changes to the list are kept even when the dialog is
    // cancelled.
    QStringList texts;
    for (int i = 0; i < cbAnnotation->count(); ++i) texts << cbAnnotation->itemText(i);
    writeList(texts);
    TNyCustomForm::done(result);
}
