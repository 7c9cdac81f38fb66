/*
 * Builds a dialog around one read-only text page and fills that page line by line. The constructor
 * lays out an empty page; PassCDContent gives it its text and can be called again, since it clears
 * the page first. Button1Click prints the same document that the window shows, so both have the
 * same text.
 */
#include "exchange/disc/MediumContentForm.h"

#include <QPrintDialog>
#include <QPrinter>
#include <QTextEdit>
#include <QVBoxLayout>

#include "core/Config.h"
#include "core/Dates.h"
#include "ui/DialogParts.h"
#include "ui/language/Language.h"

TMediumContentForm::TMediumContentForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Medium Content");
    m_content = new QTextEdit;
    m_content->setReadOnly(true);
    m_content->setProperty("paper", true);
    m_content->document()->setDocumentMargin(14);
    m_content->setObjectName("MediumContent");
    m_content->setProperty("translated", false);
    m_content->setAccessibleName("Medium Content");
    auto* content = new QVBoxLayout;
    content->addWidget(m_content);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("Button2", "Close"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("Button1", "Print"), &QPushButton::clicked, this,
            &TMediumContentForm::Button1Click);
    LayOutDialog(this, content, buttons);
    content->setContentsMargins(0, 0, 0, 0);
    setMinimumSize(500, 500);
    resize(600, 504);
    UpdateLanguage();
}

void TMediumContentForm::PassCDContent(const QStringList& List, bool WithWeb) {
    m_content->clear();
    // Sets size and weight before each append, because the editor keeps its current format.
    // Without this, the 18-point bold of the heading would carry over to the lines after it.
    const auto add = [this](const QString& line, int size = 8, int weight = QFont::Normal) {
        m_content->setFontPointSize(size);
        m_content->setFontWeight(weight);
        m_content->append(line);
    };
    const QDateTime now = QDateTime::currentDateTime();
    const FormatSettings formats;
    add(WithWeb ? TNyLocalize::Localize("DiscWithPages", "Medium with DICOM and Web Content")
                : TNyLocalize::Localize("DiscDicomOnly", "Disc with DICOM only"),
        18, QFont::Bold);
    add({});
    add(TNyLocalize::Localize("DiscUpdated", "Date of last update:") + ' ' + formats.DateToStr(now.date()) +
        ' ' + formats.TimeToStr(now.time()));
    add(TNyLocalize::Localize("DiscCreatedBy", "Created by:") + ' ' +
        GetInfo()->GetCustomSettings()->InstitutionName);
    add({});
    for (const QString& line : List) add(line);
    // Goes back to the first line, so that a long list opens at its heading.
    m_content->moveCursor(QTextCursor::Start);
}

void TMediumContentForm::Button1Click() {
    QPrinter printer;
    printer.setDocName("Disc Content");
    // When the print dialog is cancelled, exec() does not return Accepted and nothing is printed.
    if (QPrintDialog(&printer, this).exec() == Accepted) m_content->document()->print(&printer);
}
