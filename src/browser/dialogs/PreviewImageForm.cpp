/*
 * Fills a dialog with a single image view that is set up completely before it is given the file;
 * the report form inherits all of this and changes only its name and title.
 */
#include "browser/dialogs/PreviewImageForm.h"

#include <QVBoxLayout>

#include "imageview/View.h"
#include "picture/MouseTool.h"

TPreviewImageForm::TPreviewImageForm(const QString& file, QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint),
      dView1(new TdView) {
    setWindowTitle("Preview");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(dView1);
    dView1->SetShowSelectBox(false);
    dView1->Display().SetShowOverlay(true);
    dView1->Display().SetFitInZoom(true);
    dView1->Set_DCMtool(MouseTool::Window);
    resize(800, 800);
    UpdateLanguage();
    dView1->SetFilename(file);
    dView1->setFocus();
}

TReportReaderForm::TReportReaderForm(const QString& file, QWidget* AOwner) : TPreviewImageForm(file, AOwner) {
    setObjectName("ReportReaderForm");
    setWindowTitle("Report");
    // Called again, because the call in the base constructor came before the name and title were
    // changed.
    UpdateLanguage();
}
