// The report writer, without a study behind it.
#include <QPlainTextEdit>
#include <QStandardItemModel>
#include <QTreeView>

#include "Gallery.h"
#include "printing/report/MacroTree.h"
#include "printing/report/ReportPresetsForm.h"
#include "printing/report/ReportWriterForm.h"

namespace {

// Stands between the report writer and a study: it always names the same patient and study, has no
// file to show, and ignores stored reports and messages.
class Host : public IReportedStudy {
public:
    TStudyInfo ActiveStudy() const override {
        TStudyInfo study;
        study.PatientName = "Lindqvist, Maren";
        study.PatientSex = "F";
        study.PatientBD = "19681103";
        study.PatientID = "4711-0098";
        study.AccessionNumber = "A2505140037";
        study.StudyDate = "20250514";
        study.StudyTime = "094107";
        study.Modalities = "MR";
        study.StudyDescription = "Lumbar spine without contrast";
        study.StudyInstanceUID = "1.2.3";
        return study;
    }
    QString ShownFile() const override { return {}; }
    void ReportStored(const QString&, const QString&, bool) override {}
    void Tell(const QString&) override {}
};

}  // namespace

static const GalleryPage report("report", [] {
    // Static, because the form gets a reference to it and is used after this function has
    // returned.
    static Host host;
    auto* form = new TReportWriterForm(host);
    form->ShowReport();
    form->findChild<QPlainTextEdit*>("memObservation")
        ->setPlainText(
            "Five lumbar vertebrae with normal alignment and preserved lordosis.\n\nL3/L4: No protrusion.");
    // The cast to a reference throws if the tree has another model, so a mismatch shows at once
    // and not in the calls below.
    auto& macros = dynamic_cast<MacroTree&>(*form->findChild<QTreeView*>("MacroTree")->model());
    // The node is built with its child first. Once appended to the model, it belongs to the model
    // and must not be deleted here.
    QStandardItem* spine = MacroTree::MakeNode("Spine", "Spine");
    spine->appendRow(MacroTree::MakeNode("Normal findings", "Normal."));
    macros.appendRow(spine);
    // Expands what is in the tree at this moment, so it has to follow the new rows.
    form->findChild<QTreeView*>("MacroTree")->expandAll();
    return form;
});
static const GalleryPage preset("report-preset", [] {
    return new TReportPresetsForm("Edit text data", "Disc bulge", "Reduced disc signal.", false);
});
