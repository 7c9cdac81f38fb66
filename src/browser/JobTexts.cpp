/*
 * Turns the state of a network job into short texts for lists and messages. The functions only
 * read the job; for jobs that carry files, the patient's name is looked up in the archive.
 */
#include "browser/JobTexts.h"

#include "database/Archive.h"
#include "database/ImageBox.h"
#include "dicom/PersonNames.h"
#include "network/DCMNetThrdClass.h"
#include "network/forms/RequestErrors.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

QString patientOfFile(const QString& file) {
    const QString study = Archive::Instance().Box().uidsOf(file).study;
    const auto row = Archive::Instance().Row(study);
    return row ? row->PatientName : QString();
}

}  // namespace

QString JobPatients(const TDCMNetThrdClass& job) {
    QStringList names;
    // The studies of a prior job count even when they are not ticked.
    for (const TStudyInfo& study : job.StudyInfoArray())
        if (study.Checked != TriStateCheck::Unchecked || job.IsPriorStudyThread())
            names << ShownName(study.PatientName);
    // The first file stands for all files of the job.
    if (!job.Filenames().isEmpty()) names << patientOfFile(job.Filenames().first());
    names.removeDuplicates();
    names.removeAll({});
    if (names.isEmpty()) return {};
    // Three different names give the first one and "(+2)".
    return names.size() == 1 ? names.first() : names.first() + QStringLiteral(" (+%1)").arg(names.size() - 1);
}

QString JobNode(const TDCMNetThrdClass& job) {
    // A Move is named by its destination. For other jobs the alias comes first, then the archive
    // of the first study, then the AE title.
    if (job.ProcessType == TDCMNetThrdClass::Move) return job.DestinationAlias;
    if (!job.ServerAlias.isEmpty()) return job.ServerAlias;
    const TArrStudyInfo& studies = job.StudyInfoArray();
    return studies.isEmpty() || studies.first().Server.isEmpty() ? job.RemoteAET().trimmed()
                                                                 : studies.first().Server;
}

QString ImagesText(int answered, int expected) {
    if (expected <= 0) return {};
    return FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                            {QString::number(answered), QString::number(expected)});
}

QString FailuresOf(const TDCMNetThrdClass& job) {
    constexpr int most = 8;
    QStringList failures;
    for (const TJobFailure& failure : job.Failures())
        failures << failure.What + '\n' + LocalizedNodeReason(failure.Reason);
    // Duplicates go before the cut, so ten equal failures leave one entry and no "...".
    failures.removeDuplicates();  // all series of a study can fail for one reason
    if (failures.size() > most) failures = failures.mid(0, most) << "...";
    return failures.join('\n');
}

QString FirstReasonOf(const TDCMNetThrdClass& job) {
    const QString reason = job.Failures().value(0).Reason;
    // Cuts up to and including the first "): ", so "NODE (X): refused" leaves "refused"; without
    // that mark the reason stays whole.
    return LocalizedReason(reason.mid(reason.indexOf("): ") < 0 ? 0 : reason.indexOf("): ") + 3));
}
