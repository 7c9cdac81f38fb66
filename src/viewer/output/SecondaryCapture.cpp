/*
 * Renders the active view again without its texts and stores the result as a new image of the
 * study shown. CreateSecCapImage takes a copy of the view's state, finds or begins the capture
 * series, and hands a writing function to StoreNewObject; the outcome comes back in a callback.
 * m_series remembers, for each study, the series and the next image number, so that later captures
 * can be appended. The helpers above derive from the state what the new image's header says about
 * it.
 */
#include "viewer/output/SecondaryCapture.h"

#include "core/Config.h"
#include "core/Error.h"
#include "database/Archive.h"
#include "database/NewObjects.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "dicom/Uids.h"
#include "imageview/View.h"
#include "import/DcmSCObj.h"
#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "picture/measuring/Measurement.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/dialogs/TextQuery.h"
#include "ui/language/Language.h"
#include "viewer/ActiveView.h"
#include "viewer/CreatedObjects.h"
#include "viewer/StudyModel.h"

namespace {

// Patient and study as the captured image names them.
TStudyInfo studyOf(const TdcmHdrObj& header, const QString& institution) {
    TStudyInfo study;
    const std::pair<QString TStudyInfo::*, TTagArray> fields[] = {
        {&TStudyInfo::PatientName, Tag::PatientName},
        {&TStudyInfo::PatientID, Tag::PatientID},
        {&TStudyInfo::PatientSex, Tag::PatientsSex},
        {&TStudyInfo::PatientBD, Tag::PatientsBirthDate},
        {&TStudyInfo::StudyDate, Tag::StudyDate},
        {&TStudyInfo::StudyTime, Tag::StudyTime},
        {&TStudyInfo::StudyID, Tag::StudyID},
        {&TStudyInfo::StudyInstanceUID, Tag::StudyInstanceUID},
        {&TStudyInfo::AccessionNumber, Tag::AccessionNumber},
        {&TStudyInfo::StudyDescription, Tag::StudyDescription},
        {&TStudyInfo::PhysiciansName, Tag::ReferringPhysiciansName}};
    // Each row pairs a member of TStudyInfo with its tag, so another value needs only another row.
    for (const auto& [field, tag] : fields) study.*field = header.ReadTagValue(tag);
    // The institution comes from the settings, not from the captured image.
    study.InstitutionName = institution;
    return study;
}

// Goes down into the tiles: one coloured tile makes the whole picture coloured. Without tiles the
// last test is true, and the state's own picture and scheme decide.
bool isGrey(const ViewState& state) {
    if (state.picture && state.picture->samples != 1) return false;
    if (state.grey.scheme < -1 || state.grey.scheme > 1) return false;
    return std::all_of(state.tiles.begin(), state.tiles.end(), isGrey);
}

// One tile with lossy data is enough to mark the whole capture as lossy.
bool isLossy(const ViewState& state) {
    return state.data.LossyCompression || std::any_of(state.tiles.begin(), state.tiles.end(), isLossy);
}

// Patient Orientation of the picture. Tiles have none, since each can be turned in another way.
QString orientationOf(ViewState state) {
    if (!state.tiles.empty()) return {};
    // Holds `state` by reference, so the second call sees the turned picture. `state` itself is a
    // copy, and the view is not turned.
    const auto letters = [&state] {
        return GeometryOf(state, state.client).edgeLetters(state.data.PatientOrient);
    };
    const auto shown = letters();
    state.angle += 180;  // brings the letters of the right and lower edge to the left and upper one
    const auto [right, below] = letters();
    // Direction of the rows first, then of the columns. A picture with R on the left and A on top
    // has L on the right and P below, which gives "L\P".
    const QString orientation = right + '\\' + below;
    // "PR\L" of a paw would be read as directions of a person.
    const bool isClear =
        !right.isEmpty() && !below.isEmpty() && ViewGeometry().edgeLetters(orientation) == shown;
    // The value is kept only if an unturned picture with it would show the same left and upper
    // letters as this one.
    return isClear ? orientation : QString();
}

// Whether the picture has coloured drawings. All measurements except shutters are drawn in colour.
bool hasDrawings(const TdView& view) {
    for (const ViewMarks::Mark& mark : view.Display().Rules().marks)
        if (mark.entry.kind != Measurement::Shutter) return true;
    return false;
}

}  // namespace

SecondaryCapture::SecondaryCapture(const ViewerParts& parts) : m_parts(parts) {
    const QString menu = "CreateSecondaryCaptureImage1";
    parts.commands.AddMenu(menu, "Create secondary capture image", "ools1");
    // Shared by both commands: the study must accept new objects, and the view must have an image
    // whose picture is there to be rendered.
    const auto hasPicture = [this] {
        const TdView* view = m_parts.active.View();
        const SeriesSource* source = m_parts.studies.Source(m_parts.studies.ActiveIndex());
        return source && source->CanStore() && view->HasImage() && view->Display().State().picture;
    };
    parts.commands.Add({.names = {"CreatenewSecCapseries1"},
                        .caption = "Create new SecCap series",
                        .menu = menu,
                        .key = QKeySequence("Shift+Space"),
                        .run = [this] { CreateSecCapImage(false); },
                        .enabled = hasPicture});
    parts.commands.Add({.names = {"AppendtoexistingSecCapseries1", "SecCapBtn"},
                        .caption = "Append to existing SecCap series",
                        .icon = "capture",
                        .menu = menu,
                        .key = QKeySequence("Ctrl+Space"),
                        .run = [this] { CreateSecCapImage(true); },
                        .enabled = hasPicture,
                        .shortCaption = "Capture"});
    // Forgets the series of all studies, so the next capture begins a new series even when it is
    // to be appended.
    connect(&parts.studies, &StudyModel::Opened, this, [this] { m_series.clear(); });
}

// The last description is proposed again. It also stays when the dialog is switched off, is
// cancelled or returns only blanks.
void SecondaryCapture::AskDescription(Series& series) {
    if (series.FLastSeriesDescr.isEmpty()) series.FLastSeriesDescr = "Secondary Capture Sequence";
    if (!TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ShowSeriesDescriptionDialog) return;
    const std::optional<QString> text =
        AskText(&m_parts.window, {.caption = TNyLocalize::Localize("SecCapCaption", "Input Box"),
                                  .label = TNyLocalize::Localize("SecCapDescription", "Series Description"),
                                  .value = series.FLastSeriesDescr});
    if (text && !text->trimmed().isEmpty()) series.FLastSeriesDescr = text->trimmed();
}

void SecondaryCapture::CreateSecCapImage(bool Append) {
    const TdView& view = *m_parts.active.View();
    const ViewState state = StateOf(view);
    // With tiles, the first one supplies patient and study for the whole capture.
    const ViewState& shown = state.tiles.empty() ? state : state.tiles.front();
    if (!shown.image || !shown.image->header) return;
    const TStudyInfo study = studyOf(*shown.image->header,
                                     TConfig::GetInstance()->GetInfo()->GetCustomSettings()->InstitutionName);

    // A copy, written back only after the question. A study without captures gets the default with
    // number 0, which begins a series even with Append.
    Series series = m_series.value(study.StudyInstanceUID);
    if (series.FSecCapSerNb == 0 || !Append) {
        // The number of the last capture series counts, too, since the archive does not know a capture that
        // is still being stored.
        series.FSecCapSerNb =
            std::max(Archive::Instance().NextSeriesNumber(study.StudyInstanceUID), series.FSecCapSerNb + 1);
        series.FSecCapImgNb = 1;
        series.FSecCaptureUID = GenerateUID(3);
        AskDescription(series);
        if (m_parts.studies.IndexOf(study.StudyInstanceUID) < 0) return;  // closed meanwhile
    }
    // The image takes the current number and the copy moves on to the next: the first capture of a
    // series is 1, an appended one 2.
    const NewImagePlace place{series.FSecCaptureUID, GenerateUID(4),          series.FSecCapSerNb,
                              series.FSecCapImgNb++, series.FLastSeriesDescr, true,
                              isLossy(state),        orientationOf(state)};
    // Saved before storing begins, so that another capture made meanwhile does not get the same
    // number. A capture that fails leaves a gap.
    m_series.insert(study.StudyInstanceUID, series);
    // Coloured drawings need 24 bits even on a grey image.
    const TSCType type = isGrey(state) && !hasDrawings(view) ? SC_8bit : SC_24bit;
    // Captures copies of state, study and place, so what the reader does in the view after this
    // does not change the picture.
    const auto capture = [=](const QString& file) {
        // The corner texts are left out of this list and so do not get into the stored pixels.
        constexpr ViewLayers plain =
            ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters | ViewLayer::Drawings;
        ViewState picture = state;
        picture.showRuler = false;
        if (!CreateDcmImage(RenderView(picture, picture.client, plain), type, study, place, file))
            throw Error(file + " cannot be written");
    };
    // Taken before storing, since the callback runs later and the study's place in the model may
    // have changed by then.
    const TStudyInfo record = m_parts.studies.Study(m_parts.studies.IndexOf(study.StudyInstanceUID));
    StoreNewObject(this, capture, [this, record](const StoredObject& stored) {
        if (stored) {
            m_parts.created.Add(stored.path, record);
            return m_parts.studies.Refresh(m_parts.studies.IndexOf(record.StudyInstanceUID));
        }
        ShowMessage(&m_parts.window,
                    {.text = TNyLocalize::Localize("SecCapFailed", "The capture could not be stored."),
                     .details = ReasonOrLog(stored.problem),
                     .type = QMessageBox::Critical});
    });
}
