/*
 * Deletes ticked studies, ticked series or the focused image, each as a Step that names one study.
 * Selected builds the steps, IsFree drops those that must wait, Confirm asks once, and DeleteNext
 * then works through m_steps, one step per turn of the event loop. IsFree runs before the question
 * and again right before each deletion, and collects what it refuses in m_inUse until NameUsed
 * shows it. While steps wait in m_steps, no second run can start.
 */
#include "browser/StudyDeletion.h"

#include <QTimer>
#include <algorithm>

#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/studies/StudyTable.h"
#include "database/Archive.h"
#include "picture/StudyCaption.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

QString wholeStudy(int images) {
    if (images == 1) return TNyLocalize::Localize("DeleteSmallStudy", "the whole study (1 image)");
    return FillPlaceholders(TNyLocalize::Localize("DeleteStudy", "the whole study (%d images)"),
                            {QString::number(images)});
}

QString seriesText(const TSeriesInfo& series) {
    // The number is text here, so only exactly "1" gets the singular; an empty number takes the
    // plural text.
    if (series.NumberOfFiles == "1")
        return FillPlaceholders(TNyLocalize::Localize("DeleteSmallSeries", "series %s %s (1 image)"),
                                {series.SeriesNumber, series.SerDesc});
    return FillPlaceholders(TNyLocalize::Localize("DeleteSeries", "series %s %s (%d images)"),
                            {series.SeriesNumber, series.SerDesc, series.NumberOfFiles});
}

QString imageText(const TSeriesInfo& series, const TImageInfo& image) {
    return FillPlaceholders(TNyLocalize::Localize("DeleteImage", "image %s of series %s"),
                            {image.ImageNumber, series.SeriesNumber});
}

}  // namespace

StudyDeletion::StudyDeletion(StudyTable* table, StudyTableModel* list, ProgressPanel* progress,
                             QObject* parent)
    : QObject(parent), m_table(table), m_list(list), m_progress(progress) {}

// Without ticks the focus must be on an image; a focused study or series is not enough, as its
// place has a negative `image`.
bool StudyDeletion::IsPossible() const {
    // This runs whenever a study is ticked, even with a hundred thousand studies, so it looks nothing up.
    return m_steps.empty() &&
           (m_list->TickedCount() > 0 || m_list->PlaceOf(m_table->currentIndex()).image >= 0);
}

QList<StudyDeletion::Step> StudyDeletion::Selected() const {
    QList<Step> steps;
    for (const TStudyInfo& study : m_list->TickedStudies()) {
        if (study.Checked == TriStateCheck::Checked) {
            // A whole study leaves `series` empty; Delete asks the archive for them.
            const int images = Archive::Instance().NumberOfFiles(study.StudyInstanceUID);
            steps << Step{GetStudyTabCaption(study) + ": " + wholeStudy(images), study.StudyInstanceUID,
                          true};
            continue;
        }
        Step step{GetStudyTabCaption(study) + ": ", study.StudyInstanceUID};
        QStringList ticked, names;
        for (const TSeriesInfo& series : study.Series)
            if (series.Checked) ticked << series.SerInstUID;
        // The ticks come from the list, but names and numbers from the archive, so a ticked series
        // that the archive no longer has drops out.
        for (const TSeriesInfo& series : Archive::Instance().SeriesOf(study.StudyInstanceUID)) {
            if (!ticked.contains(series.SerInstUID)) continue;
            step.series << series.SerInstUID;
            names << seriesText(series);
        }
        step.name += names.join("; ");
        // A step without series would delete nothing and yet be asked about, so none is made.
        if (!names.isEmpty()) steps << step;
    }
    const auto place = m_list->PlaceOf(m_table->currentIndex());
    // The focused image counts only when the ticks gave no step.
    if (!steps.isEmpty() || place.image < 0) return steps;
    const TSeriesInfo& series = place.study->Series[place.series];
    const TImageInfo& image = series.Images[place.image];
    // The series is given along with the image, since Delete goes through `series` and passes
    // `image` with each.
    return {Step{GetStudyTabCaption(*place.study) + ": " + imageText(series, image),
                 place.study->StudyInstanceUID,
                 false,
                 {series.SerInstUID},
                 image.SopInstUID}};
}

bool StudyDeletion::Confirm(TNyCustomForm* form, const QList<Step>& steps) const {
    // With 13 steps the question lists ten names and then "and 3 more".
    constexpr int most = 10;
    QStringList details;
    for (const Step& step : steps.mid(0, most)) details << step.name;
    if (steps.size() > most)
        details << TNyLocalize::Localize("AndMoreStudies", "and %d more")
                       .replace("%d", QString::number(steps.size() - most));
    // Locked studies are only counted for the message; their steps stay in the list. A study
    // without a row does not count as locked.
    const auto locked = std::count_if(steps.begin(), steps.end(), [this](const Step& step) {
        const std::optional<TStudyInfo> row = Archive::Instance().Row(step.study);
        return row && row->Locked;
    });
    if (locked > 0) details << BrowserText(BrowserMessage::SomeAreLocked, {QString::number(locked)});
    const QStringList unstored = StudiesWithNewFindings ? StudiesWithNewFindings() : QStringList();
    const auto lost = std::count_if(steps.begin(), steps.end(),
                                    [&](const Step& step) { return unstored.contains(step.study); });
    if (lost > 0)
        details << FillPlaceholders(
            TNyLocalize::Localize("DeleteFindings", "Studies with findings that have not been stored: %d"),
            {QString::number(lost)});
    // Only Yes deletes; No is the default button, so that Enter alone deletes nothing.
    return ShowMessage(form, {.text = BrowserText(BrowserMessage::DeleteQuestion),
                              .details = details.join('\n'),
                              .type = QMessageBox::Warning,
                              .buttons = QMessageBox::Yes | QMessageBox::No,
                              .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

bool StudyDeletion::IsFree(const Step& step) {
    QStringList uses = Archive::Instance().DeletionWaitsFor(step.study);
    // The number is compared only when nothing uses the study. If 120 files were there at the
    // question and 124 are there now, the step is refused as "changed"; fewer files refuse it too.
    if (uses.isEmpty() && Archive::Instance().NumberOfFiles(step.study) != step.files) uses << "changed";
    if (!uses.isEmpty()) m_inUse << step.name + " (" + UsesText(uses) + ')';
    return uses.isEmpty();
}

void StudyDeletion::NameUsed(TNyCustomForm* form) {
    // Takes the names out of the member, so that the message after the run does not repeat those
    // shown before the question.
    const QStringList inUse = std::exchange(m_inUse, {});
    if (!inUse.isEmpty())
        ShowMessage(form, {.text = BrowserText(BrowserMessage::InUse),
                           .details = inUse.join('\n'),
                           .type = QMessageBox::Information});
}

void StudyDeletion::DeleteSelection(TNyCustomForm* form) {
    if (!m_steps.empty()) return;
    QList<Step> steps = Selected();
    // Must come before IsFree, which compares with this number: with the initial 0, any study that
    // has files would count as changed.
    for (Step& step : steps) step.files = Archive::Instance().NumberOfFiles(step.study);
    steps.removeIf([this](const Step& step) { return !IsFree(step); });
    NameUsed(form);
    if (steps.isEmpty() || !Confirm(form, steps)) return;
    m_form = form;
    m_failed.clear();
    m_steps.assign(steps.begin(), steps.end());
    m_count = int(steps.size());
    // When the panel calls this function, the waiting steps are dropped. DeleteNext then finds the
    // queue empty and ends the run in the usual way, messages included.
    m_progress->Begin(TNyLocalize::Localize("Deleting", "Deleting..."), [this] { m_steps.clear(); });
    QTimer::singleShot(0, this, &StudyDeletion::DeleteNext);
}

void StudyDeletion::DeleteNext() {
    if (!m_steps.empty()) {
        // A copy, since pop_front destroys the element.
        const Step step = m_steps.front();
        m_steps.pop_front();
        // A refused step is noted in m_inUse by IsFree and is no failure; m_failed takes only
        // those that Delete could not finish.
        if (IsFree(step) && !Delete(step)) m_failed << step.name;
        // Refused steps count as progress too: with 5 steps and 3 still waiting, the panel gets 2
        // of 5.
        m_progress->SetProgress(m_count - int(m_steps.size()), m_count);
        return QTimer::singleShot(0, this, &StudyDeletion::DeleteNext);
    }
    m_progress->End();
    NameUsed(m_form);
    if (!m_failed.isEmpty())
        ShowMessage(m_form, {.text = BrowserText(BrowserMessage::NotDeleted),
                             .details = m_failed.join('\n'),
                             .type = QMessageBox::Warning});
}

bool StudyDeletion::Delete(const Step& step) {
    Archive& archive = Archive::Instance();
    QStringList gone = step.series;
    bool done = true;
    if (step.isWhole) {
        // Read before the study is deleted, because the archive is the source of these UIDs.
        for (const TSeriesInfo& series : archive.SeriesOf(step.study)) gone << series.SerInstUID;
        done = archive.Delete(step.study);
    }
    // Delete stands to the left of `&&`, so the remaining series are still tried after one has
    // failed, and `done` stays false. For a whole study `series` is empty and the loop does
    // nothing.
    for (const QString& series : step.series) done = archive.Delete(step.study, series, step.image) && done;
    // Findings go only after complete success. Deleting a single image leaves the findings of its
    // series alone.
    if (done && step.image.isEmpty() && DiscardFindings) DiscardFindings(gone);
    return done;
}
