/*
 * Builds the About window from an icon and HTML pages that the vendor module supplies. MakePage
 * fills the placeholders of each page and records in m_isLoaded whether any HTML was found, so the
 * constructor can judge this only after the pages are made.
 */
#include "browser/dialogs/AboutForm.h"

#include <QLabel>
#include <QTabBar>
#include <QTabWidget>
#include <QTextBrowser>
#include <QVBoxLayout>

#include "core/Config.h"
#include "core/Logger.h"
#include "ui/DialogParts.h"
#include "ui/Vendor.h"
#include "ui/language/Language.h"

TAboutForm::TAboutForm(QWidget* AOwner) : TNyCustomForm(AOwner), m_tabs(new QTabWidget) {
    QPixmap picture;
    picture.loadFromData(VendorResource("icon"));
    auto* Image = new QLabel;
    Image->setPixmap(
        picture.scaled(QSize(72, 72) * devicePixelRatioF(), Qt::KeepAspectRatio, Qt::SmoothTransformation));
    m_tabs->addTab(MakePage("tsAbout", "about_html"), "About");
    if (VendorHasRepresentatives())
        m_tabs->addTab(MakePage("tsRepresentatives", "rep_html"), "Representatives");
    else
        m_tabs->tabBar()->hide();

    auto* content = new QHBoxLayout;
    content->setSpacing(16);
    content->addWidget(Image, 0, Qt::AlignTop);
    content->addWidget(m_tabs, 1);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnClose", "Close"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    resize(600, 520);
    UpdateLanguage();
    setWindowTitle(GetInfo()->GetApplicationName());
    m_tabs->currentWidget()->setFocus();
    if (!m_isLoaded) GetLogger()->LogError("vendor.dll could not be loaded. About dialog can not be shown.");
}

QWidget* TAboutForm::MakePage(const char* name, const char* resource) {
    const QByteArray html = VendorResource(resource);
    // One page with content is enough; a later empty one does not reset the flag.
    m_isLoaded = m_isLoaded || !html.isEmpty();
    // __DATE__ ends with the four digits of the year in which this source file was compiled.
    const QString builtIn = QString::fromLatin1(__DATE__).right(4);
    auto* page = new QTextBrowser;
    page->setObjectName(name);
    page->setOpenExternalLinks(true);
    page->document()->setDocumentMargin(12);
    // The placeholders are replaced after decoding, in text that is already HTML, so the version
    // is escaped to keep characters such as "<" from being read as markup.
    page->setHtml(
        QString::fromUtf8(html)
            .replace("%VERSION%", GetInfo()->GetApplicationVersion().toHtmlEscaped())
            .replace("%YEAR%", builtIn)
            .replace("%NOTICE%", TNyLocalize::Localize("AboutNotice", "Not certified as a medical device."))
            .replace("%LIBRARIES%", TNyLocalize::Localize("AboutLibraries", "Libraries")));
    return page;
}
