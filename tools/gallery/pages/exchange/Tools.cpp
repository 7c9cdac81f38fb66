// Gallery pages: the settings of outside programs.
#include <QListWidget>
#include <QTimer>

#include "Gallery.h"
#include "core/Config.h"
#include "exchange/tools/ExtConfigForm.h"

static QWidget* makeTools(int row) {
    // Static, so the setup still exists after makeTools has returned and the form built on it is
    // shown. Both pages share it, and each call replaces its list of programs.
    static TExtToolConfigSetup setup(TConfig::GetInstance()->GetInfo()->ConfigDir());
    TExtToolConfig hip, heart, teaching, letter;
    hip.FName = "Hip planning";
    hip.FTransferLevel = TL_Series;
    hip.Target = "/data/hipplan/jobs/";
    hip.DICOMDIRShallBeWritten = true;
    hip.ExternalCall = "hipplan --dir @FileDirectory --id @PatientID";
    heart.FName = "Cardiac analysis";
    heart.FTransferType = ApplicationCall;
    heart.ExternalCall = "/opt/cardio/bin/cardio --study @StudyInstanceUID";
    teaching.FName = "Teaching folder";
    letter.FName = "Picture for the letter";
    setup.Configurations = {hip, heart, teaching, letter};
    setup.SaveConfigurations();
    auto* form = new TExtConfigForm(setup);
    // The row is chosen once the event loop runs, after the form has been handed over. With the
    // form as context, the call is dropped if the form is deleted first. Row 0 is the hip program,
    // row 1 the cardiac one.
    QTimer::singleShot(0, form, [form, row] { form->findChild<QListWidget*>()->setCurrentRow(row); });
    return form;
}

static const GalleryPage transfer("tools", [] { return makeTools(0); });
static const GalleryPage call("tools-call", [] { return makeTools(1); });
