/*
 * Leads the reader to the report form and tells the form about the study it deals with. Begin
 * settles which study is meant, has the names compared if there is a browser, and then shows the
 * form, which is created on first use. m_study and m_read are set together just before that. Later
 * lookups go by m_study, while questions about unfinished work go to the form.
 */
#include "viewer/output/ReportWriting.h"

#include "imageview/View.h"
#include "printing/report/ReportWriterForm.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "ui/controls/QuietNotice.h"
#include "viewer/ActiveView.h"
#include "viewer/CreatedObjects.h"
#include "viewer/MeantStudy.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/StudyModel.h"
#include "viewer/ViewPool.h"
#include "viewer/hosts.h"

ReportWriting::ReportWriting(const ViewerParts& parts) : m_parts(parts) {
    parts.work.Unfinished = this;
    connect(&parts.studies, &StudyModel::StudyChanged, this, [this](int index) {
        if (m_form) m_form->StudyChanged(m_parts.studies.Study(index));
    });
    parts.commands.Add({.names = {"Report1", "ReportBtn"},
                        .caption = "Report",
                        .icon = "report",
                        .run = [this] { Begin(); },
                        .enabled =
                            [this] {
                                const SeriesSource* source =
                                    m_parts.studies.Source(m_parts.placement.StudyBeingRead());
                                return source && source->CanStore();
                            },
                        .shortCaption = "Report"});
}

void ReportWriting::Begin() {
    const QString read = m_parts.placement.StudyBeingRead();
    const bool isShown = m_parts.studies.ActiveStudyUid() == read && m_parts.active.View()->IsReportActive();
    // "Report" leads back to an open report, also when the reader has chosen another study than the one on
    // the screen.
    const bool isOpen = m_form && m_form->isVisible() && m_read == read;
    // An open report keeps its study: if the reader of A chose B when asked, "Report" leads to B
    // again without a question. Otherwise the study being read is taken when a report is being
    // written or the view shows that study or its report; only then is the reader asked.
    const QString study = isOpen ? m_study : IsThere() || isShown ? read : AskForMeantStudy(m_parts);
    if (study.isEmpty()) return;
    // May run later, after the comparison of names, so it holds copies of both UIDs and sets the
    // members only when it runs.
    const auto show = [this, read, study] {
        if (m_parts.placement.StudyBeingRead() != read) return;  // the reader has gone on meanwhile
        m_read = read;
        m_study = study;
        // The QPointer becomes null when the form is deleted, and a new form is then made here.
        if (!m_form) m_form = new TReportWriterForm(*this, &m_parts.window);
        m_form->ShowReport();
    };
    if (!m_parts.hosts.browser) return show();
    m_parts.hosts.browser->CompareNames({study}, show);
}

bool ReportWriting::IsThere() const {
    return m_form && m_form->IsBeingWritten();
}

bool ReportWriting::MayEnd(const QString& reason) {
    return !m_form || m_form->MayEnd(reason);
}

QWidget* ReportWriting::TextField() const {
    return m_form && m_parts.studies.IsOfMeantPatient(m_form->StudyUid()) ? m_form->TextField() : nullptr;
}

TStudyInfo ReportWriting::ActiveStudy() const {
    return m_parts.studies.Study(m_parts.studies.IndexOf(m_study));
}

QString ReportWriting::ShownFile() const {
    // An image of another study must not pass for one of the report's study, so the name is empty
    // then.
    return m_parts.studies.ActiveStudyUid() == m_study ? m_parts.active.View()->Filename() : QString();
}

void ReportWriting::ReportStored(const QString& file, const QString& studyUid, bool mayBeSent) {
    if (mayBeSent) m_parts.created.Add(file, studyUid);
    // The study may have been closed since the report was begun; the index is negative then.
    if (const int index = m_parts.studies.IndexOf(studyUid); index >= 0) m_parts.studies.Refresh(index);
}

void ReportWriting::Tell(const QString& text) {
    TellQuietly(&m_parts.views, m_parts.active.View(), text, 6000);
}
