#include "browser/calls/OutsideCalls.h"

#include <QApplication>
#include <QFileInfo>
#include <algorithm>

#include "browser/BrowserPages.h"
#include "browser/BrowserTexts.h"
#include "browser/ProgressPanel.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/StudyOpening.h"
#include "browser/calls/GDTFileParser.h"
#include "browser/dialogs/ImportWindow.h"
#include "browser/files/FileScan.h"
#include "browser/studies/SearchMask.h"
#include "browser/studies/StudyTable.h"
#include "browser/studies/StudyTableModel.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "import/StagedFiles.h"
#include "picture/RenderView.h"
#include "picture/StudyCaption.h"
#include "ui/Busy.h"
#include "ui/ImageUtils.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/ActiveView.h"
#include "viewer/ImageSelection.h"
#include "viewer/StudyDisplay.h"
#include "viewer/ViewerForm.h"
#include "viewer/output/OutputPicture.h"

namespace {

constexpr char source[] = "HIS/RIS Interface";

TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

QStringList missingOf(QStringList paths) {
    paths.removeIf([](const QString& path) { return QFileInfo::exists(path); });
    return paths;
}

// The patient's name when it is known here, else the number that the call gives.
QString nameOf(const TStudyKeys& keys) {
    const SharedStudies found = Archive::Instance().Find(keys);
    if (!found.isEmpty()) return NameAndBirthDate(*found.first());
    return (keys.PatientIDs + keys.AccessionNumbers + keys.StudyInstanceUIDs).value(0);
}

TStudyKeys keysOf(const TRisStudyRecord& record) {
    TStudyKeys keys;
    for (const auto& [value, values] : {std::pair(&record.PatientID, &keys.PatientIDs),
                                        {&record.AccessionNumber, &keys.AccessionNumbers},
                                        {&record.StudyInstanceUID, &keys.StudyInstanceUIDs}})
        if (!value->isEmpty()) *values << *value;
    return keys;
}

// Whether the found studies are of several patients, since two hospitals can give the same number. A call for
// several accession numbers may be for several patients, so only studies with the same one are compared.
bool areOfSeveral(const SharedStudies& studies, const TStudyKeys& keys) {
    const bool asksForSeveral = keys.AccessionNumbers.size() > 1;
    QMap<QStringList, PatientIdentity> patients;
    for (const SharedStudy& study : studies)
        patients[{asksForSeveral ? study->AccessionNumber : QString(), study->PatientName,
                  study->PatientBD}] = study->Patient();
    for (auto one = patients.cbegin(); one != patients.cend(); ++one)
        for (auto other = patients.cbegin(); other != patients.cend(); ++other)
            if (one.key()[0] == other.key()[0] && Compare(*one, *other) == PatientMatch::Another) return true;
    return false;
}

QString choosePatient() {
    return TNyLocalize::Localize("ChoosePatient", "Several patients have this number: choose");
}

}  // namespace

OutsideCalls::OutsideCalls(TStudyBrowserForm* browser) : QObject(browser), m_browser(browser) {}

// Without `append` also closes the viewer, since the former patient on the screen would look like the answer
// to the call.
CallEnd OutsideCalls::ShowList(CallEnd end, const QString& message, bool append) {
    TLogger::getInstance()->Log(LOG_WARNING, source, message);
    if (!append && m_browser->ViewerIsShowing()) m_browser->Parts().viewer->close();
    if (end == CallEnd::Nothing && !append)
        m_browser->ShowNothing(message);
    else
        m_browser->ShowStatus(message);
    m_browser->BringToFront();
    return end;
}

// Shows the numbers of a call in the search mask. The list gets the cursor, where a typed name begins a new
// search: beside the numbers it would find nobody.
void OutsideCalls::ShowKeys(const QString& patientID, const QString& accessionNumber,
                            const QString& studyUID) {
    const BrowserParts& parts = m_browser->Parts();
    parts.mask->ClearSearchFilterMask();
    parts.mask->SetIdentities(patientID, accessionNumber, studyUID);
    parts.table->setFocus();
}

void OutsideCalls::ListFound(const TStudyKeys& keys) {
    ShowKeys(keys.PatientIDs.value(0), keys.AccessionNumbers.value(0), {});
    m_browser->SearchExactly(keys);
}

// Ticks the studies that a call has found. A list that has them already stays, so that the reader can go on
// to the next patient in it.
QStringList OutsideCalls::TickFound(const TStudyKeys& keys, const SharedStudies& found) {
    const BrowserParts& parts = m_browser->Parts();
    QStringList uids;
    for (const SharedStudy& study : found) uids << study->StudyInstanceUID;
    const auto isListed = [&](const QString& uid) { return parts.list->Contains(uid); };
    if (!uids.isEmpty() && parts.pages->Page() == BrowserPage::Database &&
        std::all_of(uids.begin(), uids.end(), isListed)) {
        m_browser->ShowStatus({});  // clears the text of the call before
        parts.table->setFocus();
        parts.table->setCurrentIndex(parts.list->IndexOf(uids.value(0)));
    } else {
        ListFound(keys);
    }
    parts.list->TickOnly(uids);
    return uids;
}

CallEnd OutsideCalls::OpenTicked(bool append) {
    const QString first = m_browser->Parts().list->TickedStudies().value(0).StudyInstanceUID;
    m_browser->Opening()->ViewerButtonClick(append);
    return m_browser->ViewerIsShowing() && m_browser->Parts().viewer->ShowsStudy(first) ? CallEnd::Opened
                                                                                        : CallEnd::Begun;
}

CallEnd OutsideCalls::RefuseCall(const QString& reason, bool append) {
    if (WaitsForReader(
            append, [reason] { return reason; }, [=, this] { RefuseCall(reason, append); }))
        return CallEnd::Begun;
    const QString text =
        TNyLocalize::Localize("CallRefused", "The call of another program is not understood: %s");
    return ShowList(CallEnd::Nothing, QString(text).replace("%s", reason), append);
}

// Lets a call wait while the progress panel is active. Files are being read or taken over then, and those of
// an earlier call may not be in the viewer yet.
bool OutsideCalls::Waits(const std::function<void()>& call) {
    ProgressPanel* panel = m_browser->Parts().progress;
    if (!panel->IsActive()) return false;
    connect(panel, &ProgressPanel::ActiveChanged, this, call,
            Qt::ConnectionType(Qt::QueuedConnection | Qt::SingleShotConnection));
    return true;
}

// Lets a call wait while a dialog is open, since the dialog works with the studies that list and viewer
// showed when it was opened.
bool OutsideCalls::WaitsForReader(bool append, const std::function<QString()>& asked,
                                  const std::function<void()>& call) {
    if (!append) m_browser->Opening()->BeginOpening();
    return m_browser->Opening()->Queue().Waits({append, asked, call});
}

CallEnd OutsideCalls::RemoteOpenStudy(const TCommandLineParser& parameters, bool append) {
    if (!parameters.IsParamPresent("g")) return OpenStudyOf({}, parameters, append);
    const auto later = [=, this, number = m_browser->Opening()->Number()](const TStudyInfo& patient) {
        if (number == m_browser->Opening()->Number()) OpenStudyOf(patient, parameters, append);
    };
    const auto patient = TGDTFileParser::GetStudyInfoSoon(parameters.GetValueByParameterName("g"),
                                                          *info().GetBDTGDTSettings(), this, later);
    return patient ? OpenStudyOf(patient, parameters, append) : CallEnd::Begun;
}

CallEnd OutsideCalls::OpenStudyOf(const std::optional<TStudyInfo>& patient,
                                  const TCommandLineParser& parameters, bool append) {
    const auto again = [=, this] { OpenStudyOf(patient, parameters, append); };
    if (append && Waits(again)) return CallEnd::Begun;
    TStudyKeys keys;
    keys.StudyInstanceUIDs = parameters.GetValues("suid");
    keys.AccessionNumbers = parameters.GetValues("acc");
    keys.PatientIDs = parameters.GetValues("pid");
    if (patient) {
        const QString& id = patient->PatientID;
        if (id.isEmpty()) {
            m_browser->Parts().mask->ClearSearchFilterMask();  // it shows the values of the call before
            return ShowList(CallEnd::Nothing,
                            TNyLocalize::Localize("NoPatientInFile", "No patient ID can be read from %s")
                                .replace("%s", parameters.GetValueByParameterName("g")),
                            append);
        }
        if (parameters.IsParamPresent("i")) {
            // The caller does not wait for the window's end.
            QMetaObject::invokeMethod(
                m_browser, [browser = m_browser, patient] { ShowImportFor(*browser, *patient); },
                Qt::QueuedConnection);
            return CallEnd::Begun;
        }
        keys.PatientIDs = {id};
    }
    if (keys.StudyInstanceUIDs.isEmpty() && keys.AccessionNumbers.isEmpty() && keys.PatientIDs.isEmpty()) {
        m_browser->BringToFront();
        return CallEnd::List;
    }

    if (WaitsForReader(
            append, [keys] { return nameOf(keys); }, again))
        return CallEnd::Begun;
    const SharedStudies found = Archive::Instance().Find(keys);
    const auto show = [&](CallEnd end, const QString& message) {
        ListFound(keys);
        return ShowList(end, message, append);
    };
    if (found.isEmpty()) return show(CallEnd::Nothing, BrowserText(BrowserMessage::NothingFound));
    if (keys.StudyInstanceUIDs.isEmpty() && areOfSeveral(found, keys))
        return show(CallEnd::List, choosePatient());
    // The ID can belong to another patient, when it was mistyped or another system has given it.
    for (const SharedStudy& study : found)
        if (patient && Compare(study->Patient(), patient->Patient()) == PatientMatch::Another)
            return show(CallEnd::List,
                        FillPlaceholders(TNyLocalize::Localize("CallOfAnother",
                                                               "The call is for %s, but this patient ID "
                                                               "is that of %s"),
                                         {NameAndBirthDate(*patient), NameAndBirthDate(*study)}));
    if (patient && found.size() > info().GetCustomSettings()->GDTMaxAutoOpenStudies)
        return show(CallEnd::List,
                    TNyLocalize::Localize("ChooseStudies", "The patient has %d studies: choose")
                        .replace("%d", QString::number(found.size())));
    TickFound(keys, found);
    return OpenTicked(append);
}

CallEnd OutsideCalls::ImagesAsParameter(const QStringList& paths, bool append) {
    const QStringList missing = missingOf(paths);
    const QString text =
        TNyLocalize::Localize("PathsMissing", "Not found: %s").replace("%s", missing.join(", "));
    if (missing.size() == paths.size()) return ShowList(CallEnd::Nothing, text, append);
    if (std::all_of(paths.begin(), paths.end(), IsImportable) &&
        m_browser->Actions()->IsProvided("btnImport")) {
        QMetaObject::invokeMethod(
            m_browser, [browser = m_browser, paths] { OfferToImport(*browser, paths); },
            Qt::QueuedConnection);
        return CallEnd::Begun;
    }
    const auto again = [this, paths, append] { ImagesAsParameter(paths, append); };
    const auto asked = [paths] { return QFileInfo(paths.first()).fileName(); };
    if (WaitsForReader(append, asked, again)) return CallEnd::Begun;
    if (!append) m_browser->Parts().scan->Cancel();
    if (Waits(again)) return CallEnd::Begun;
    m_browser->Parts().mask->ClearSearchFilterMask();  // its filter "Status" could hide the files
    m_browser->ScanFolder(
        paths,
        [=, this, number = m_browser->Opening()->Number()](bool found) {
            if (number != m_browser->Opening()->Number() || WaitsForReader(append, asked, again)) return;
            if (!found)
                return void(ShowList(CallEnd::Nothing, BrowserText(BrowserMessage::NoDicomFiles), append));
            m_browser->Parts().list->TickAll(true);
            OpenTicked(append);
        },
        true);
    if (!missing.isEmpty()) {
        TLogger::getInstance()->Log(LOG_WARNING, source, text);
        m_browser->ShowStatus(text);
    }
    return CallEnd::Begun;
}

// ------------------------------------------------------------------------------------- information systems

// Sets the layout that the call asks for, for its studies alone.
void OutsideCalls::TakeLayout(const TRisStudyRecord& record, const QStringList& studies) {
    StudyDisplay::Wish wish{studies, record.LeftToolBarIndex, {}};
    const auto inRange = [](int count) { return count < 1 || count > 16 ? 1 : count; };
    const int rows = inRange(record.Rows), columns = inRange(record.Columns);
    if (rows * columns <= 16 && !record.KeepLayout) wish.grid = {columns, rows};
    if (m_browser->Parts().viewer) m_browser->Parts().viewer->Parts().display.SetWish(wish);
}

void OutsideCalls::OpenRisStudy(const TRisStudyRecord& record) {
    if (record.Append && Waits([this, record] { OpenRisStudy(record); })) return;
    const auto again = [this, record] { OpenRisStudy(record); };
    const auto asked = [record] { return nameOf(keysOf(record)); };
    if (WaitsForReader(record.Append, asked, again)) return;
    const BrowserParts& parts = m_browser->Parts();
    if (m_browser->isMinimized()) m_browser->showNormal();
    m_browser->FoldPatientList();
    // A call without any ID must not open all studies.
    if ((record.PatientID + record.AccessionNumber + record.StudyInstanceUID).isEmpty())
        return void(ShowList(CallEnd::Nothing, BrowserText(BrowserMessage::NothingFound), record.Append));
    if (!record.Archive.isEmpty()) parts.pages->TickOnlyArchive(record.Archive);
    if (!record.SearchNetwork) return OpenLocal(record);
    ShowKeys(record.PatientID, record.AccessionNumber, record.StudyInstanceUID);
    m_browser->ActivateNetworkTab();
    // The number has changed when another call has come during the search.
    m_browser->PerformSearch(false, false, [=, this, number = m_browser->Opening()->Number()] {
        if (number == m_browser->Opening()->Number() && !WaitsForReader(record.Append, asked, again))
            OpenFound(record);
    });
}

void OutsideCalls::OpenLocal(const TRisStudyRecord& record) {
    const TStudyKeys keys = keysOf(record);
    const SharedStudies found = Archive::Instance().Find(keys);
    if (areOfSeveral(found, keys)) {
        ListFound(keys);
        return void(ShowList(CallEnd::List, choosePatient(), record.Append));
    }
    const QStringList ticked = TickFound(keys, found);
    if (ticked.isEmpty())
        return void(ShowList(CallEnd::Nothing, BrowserText(BrowserMessage::NothingFound), record.Append));
    if (!record.Append) TakeLayout(record, ticked);
    OpenTicked(record.Append);
}

// Opens only exact matches, since the mask also finds patient "123" for a call for "12".
void OutsideCalls::OpenFound(const TRisStudyRecord& record) {
    const BrowserParts& parts = m_browser->Parts();
    const auto fits = [](const QString& asked, const QString& value) {
        return asked.isEmpty() || asked == value;
    };
    QStringList wanted;
    SharedStudies found;
    for (const TStudyInfo& study : parts.list->Studies())
        if (fits(record.PatientID, study.PatientID) && fits(record.AccessionNumber, study.AccessionNumber) &&
            fits(record.StudyInstanceUID, study.StudyInstanceUID)) {
            wanted << study.StudyInstanceUID;
            found << study;
        }
    if (wanted.isEmpty()) return OpenLocal(record);
    parts.mask->ClearStudyUID();
    if (areOfSeveral(found, keysOf(record)))
        return void(ShowList(CallEnd::List, choosePatient(), record.Append));
    // Archives do not have today's study yet, so local ones are opened, too. Those of another patient with
    // the same ID are only listed.
    SharedStudies local = Archive::Instance().Find(keysOf(record));
    local.removeIf([&](const SharedStudy& study) { return parts.list->Contains(study->StudyInstanceUID); });
    parts.list->AppendStudies(local);
    for (const SharedStudy& study : std::as_const(local))
        if (Compare(study->Patient(), found.last()->Patient()) != PatientMatch::Another)
            wanted << study->StudyInstanceUID;
    parts.list->TickOnly(wanted);
    if (!record.Append) TakeLayout(record, wanted);
    OpenTicked(record.Append);
}

// ------------------------------------------------------------------------------------------------- windows

// Closes windows as if cancelled. Work that was confirmed goes on to its end.
void OutsideCalls::CloseSecondaryWindows() {
    const QWidgetList windows = QApplication::topLevelWidgets();
    for (QWidget* window : windows)
        if (window != m_browser && window != m_browser->Parts().viewer && window != LogWindowForm &&
            qobject_cast<TNyCustomForm*>(window) && window->isVisible() && !IsWorking(window))
            window->close();
}

void OutsideCalls::CloseTopmostWindow() {
    QWidget* top = QApplication::activeModalWidget();
    if (!top) top = m_browser->TopmostWindow();
    if (top && top != m_browser && top->isVisible()) top->close();
}

void OutsideCalls::BringBrowserToFront() {
    m_browser->BringToFront();
}

void OutsideCalls::CloseProgram() {
    QMetaObject::invokeMethod(
        m_browser, [this] { m_browser->close(); }, Qt::QueuedConnection);
}

void OutsideCalls::ExportSelectedImages(const QString& prefix) {
    if (!m_browser->ViewerIsShowing()) return;
    const ViewerParts& parts = m_browser->Parts().viewer->Parts();
    DisplayRules rules = OutputPictures(*parts.active.View()).rules;
    rules.like.showRuler = false;
    int number = 0;
    for (const FrameKey& image : MarkedImages(parts)) {
        const QString name = prefix + "Img" + QString::number(number++) + ".JPG";
        const QImage picture = RenderWhole(StateOfFile(image, rules), ~ViewLayers(ViewLayer::Texts));
        if (!SaveBitmapAsJpeg(picture, name))
            TLogger::getInstance()->LogError("Could not write " + name, source);
    }
}

void OutsideCalls::ImageReceived(const QString& callingTitle) {
    emit m_browser->ImageReceived(callingTitle);
}
