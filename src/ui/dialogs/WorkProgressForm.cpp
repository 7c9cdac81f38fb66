/*
 * Shows a bar and a count that the caller moves on with SetProgress, and reports a wish to stop
 * through a signal. The form does no work itself and does not close itself on Cancel.
 */
#include "ui/dialogs/WorkProgressForm.h"

#include <QProgressBar>
#include <QVBoxLayout>

#include "ui/Busy.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

TWorkProgressForm::TWorkProgressForm(const QString& caption, const QString& text, QWidget* AOwner)
    : TNyCustomForm(AOwner), m_gauge(new QProgressBar), m_count(MakeLabel("note", " ")) {
    setWindowTitle(caption);
    SetWorking(this, true);
    m_gauge->setTextVisible(false);
    m_gauge->setMinimumWidth(360);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(MakeLabel("", text));
    content->addWidget(m_gauge);
    content->addWidget(m_count);
    auto* buttons = new TButtonRow;
    m_cancel = buttons->AddButton("btnCancel", "Cancel");
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);
    LayOutDialog(this, content, buttons);
    // The caller's caption has to survive UpdateLanguage, so it is put back afterwards.
    const QString title = windowTitle();
    UpdateLanguage();
    setWindowTitle(title);
    setFocus();  // a second Enter must not press "Cancel"
}

void TWorkProgressForm::SetProgress(int done, int all) {
    // The range comes first, since the bar ignores a value outside its present range: 150 of 200
    // would be lost while the maximum is still 100.
    m_gauge->setRange(0, all);
    m_gauge->setValue(done);
    m_count->setText(FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                      {QString::number(done), QString::number(all)}));
}

// Only tells that the user wants to stop. The caller takes the form away when the current piece is done.
void TWorkProgressForm::done(int) {
    // The disabled button also serves as the mark that the signal was sent, so a later Escape or
    // close does nothing.
    if (!m_cancel->isEnabled()) return;
    m_cancel->setEnabled(false);
    emit Cancelled();
}
