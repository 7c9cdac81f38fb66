/*
 * Offers the print command and gathers what the print preview works with. A PDF is printed by its
 * own viewer. For images, the browser, if there is one, first compares the names of the patient's
 * studies, and its callback opens the preview. The form is created once and reused, but gets new
 * material at each opening.
 */
#include "viewer/Printing.h"

#include "imageview/DocumentPanel.h"
#include "imageview/PDFiumViewer.h"
#include "imageview/View.h"
#include "printing/PrintPreviewForm.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "viewer/ActiveView.h"
#include "viewer/ImageSelection.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"
#include "viewer/hosts.h"

Printing::Printing(const ViewerParts& parts) : m_parts(parts) {
    // One command under two names serves both the menu entry and the button of the tool panel.
    parts.commands.Add({.names = {"Druckvorschau1", "PrintBtn"},
                        .caption = "Print...",
                        .icon = "print",
                        .menu = "Datei1",
                        .key = Qt::Key_P,
                        .run = [this] { Druckvorschau1Click(); },
                        .enabled = [this] { return !m_parts.active.View()->Filename().isEmpty(); },
                        .shortCaption = "Print"});
}

// Defined here, where TPrintPreviewForm is a complete type, as the unique_ptr needs for deleting
// it.
Printing::~Printing() = default;

void Printing::Druckvorschau1Click() {
    const TdView* view = m_parts.active.View();
    if (view->IsPDFViewerActive()) {  // the PDF viewer prints the pages of a document
        view->Document()->PdfiumViewer()->SpeedButtonPrintClick();
        return;
    }
    const StudyModel& studies = m_parts.studies;
    if (!m_parts.hosts.browser) return ShowPreview();
    QStringList printed;  // marked images can be from any study of the patient
    for (int index = 0; index < studies.Count(); ++index)
        if (const QString uid = studies.StudyUid(index); studies.IsOfMeantPatient(uid)) printed << uid;
    // The active study is remembered at the call. If another one is active by the time the
    // callback runs, no preview opens, so the reader does not get one for a study he did not ask
    // for.
    m_parts.hosts.browser->CompareNames(printed, [this, active = studies.ActiveStudyUid()] {
        if (m_parts.studies.ActiveStudyUid() == active) ShowPreview();
    });
}

void Printing::ShowPreview() {
    if (!m_form) m_form = std::make_unique<TPrintPreviewForm>(&m_parts.window);
    if (m_form->isVisible()) return;  // the key was pressed twice
    m_form->SetMaterial(Material());
    m_form->ShowModal();
}

PrintMaterial Printing::Material() const {
    const StudyModel& studies = m_parts.studies;
    PrintMaterial material;
    // Takes in all open studies with all their series, while the marked images are added
    // separately below.
    for (int index = 0; index < studies.Count(); ++index) {
        PrintMaterial::Study study{studies.Study(index), {}};
        for (const SeriesDescription& series : studies.Series(index)) {
            // The last field is true for reports and for PDFs alike.
            PrintMaterial::Series images{series.uid, {}, series.report || series.pdf};
            // The files are listed in the sort order of their series, so the images keep that
            // order in the material.
            const TSortDCMImage order = studies.SortType({study.info.StudyInstanceUID, series.uid});
            const auto files = studies.Source(index)->Files(series.uid, -1, order);
            for (const SeriesEntry& entry : files->entries) images.images += FrameKey::parse(entry.key);
            study.series += images;
        }
        material.studies += study;
    }
    TdView* view = m_parts.active.View();
    const SeriesPlace place = m_parts.placement.PlaceOf(view);
    material.shownStudy = place.studyUid;
    material.shownSeries = place.seriesUid;
    material.shownImage = view->GetActiveView()->Key();
    material.selection = MarkedImages(m_parts);
    material.rules = view->Display().Rules();
    // The active view is added at the end, even if it is already among the visible ones, so its
    // entry is made last when several views show the same series.
    for (TdView* shown : m_parts.views.VisibleViews() + QList{view}) {
        const ViewState& state = shown->GetActiveView()->State();
        material.rules.sizes.insert(state.data.SerInstUID, state.client);
    }
    return material;
}
