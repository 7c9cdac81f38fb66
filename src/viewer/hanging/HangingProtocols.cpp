/*
 * Finds the stored protocol that fits the main study, lays out the screen by it, and reads a new
 * protocol off the screen. ApplyHangingProtocol() prefers a section made for the study's series,
 * which gives each series its place, and falls back on a general protocol, which loads the series
 * in order. Series without images wait in `m_awaited`, and settings that need a picture wait in
 * whenShown(). Values that the reader has recorded go before those of a protocol. Keep() and
 * BringBack() carry a protocol over a change of study, and Forget() ends it; a filled
 * `m_readersAutoContrast` means that one is in use.
 */
#include "viewer/hanging/HangingProtocols.h"

#include <QFile>
#include <QMenu>
#include <QSet>
#include <algorithm>
#include <cmath>
#include <tuple>

#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "picture/DisplayState.h"
#include "picture/measuring/Measurement.h"
#include "platform/Folders.h"
#include "platform/OutsideNames.h"
#include "ui/CommandTable.h"
#include "ui/NyToolPanel.h"
#include "ui/controls/SidePanel.h"
#include "ui/language/Texts.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/hanging/OneMonitor.h"
#include "viewer/reading/ToolSet.h"

namespace {

const QString LogSource = QStringLiteral("Hanging Protocols");

// The tools that the numbers of the key "DefaultTool" stand for.
constexpr ToolChoice defaultTools[] = {{MouseTool::Stack},
                                       {MouseTool::Window},
                                       {int(Measurement::Distance)},
                                       {int(Measurement::Angle)},
                                       {int(Measurement::Annotation)},
                                       {int(Measurement::Shutter)},
                                       {MouseTool::Magnifier},
                                       {MouseTool::ZoomPan, ToolChoice::WithWheel},
                                       {MouseTool::ZoomPan},
                                       {int(Measurement::Ratio)},
                                       {int(Measurement::CobbAngle)},
                                       {int(Measurement::Rectangle)},
                                       {int(Measurement::Ellipse)},
                                       {int(Measurement::Polygon)},
                                       {int(Measurement::Perpendicular)},
                                       {int(Measurement::InteriorAngle)},
                                       {int(Measurement::Perpendicular), ToolChoice::FromPoint},
                                       {int(Measurement::NorbergAngle)}};

// Whether the reader has set the value for the picture of the view, now or earlier. Values from a protocol do
// not count.
template <class Value>
bool recorded(const TdView& view, PRGroup group,
              std::optional<Value> (TdcmPRObj::*value)(const PRImage&) const) {
    const TdcmPRObj* state = view.PR();
    // The flag for the group tells that the value came from a protocol. Without a state, nothing
    // is recorded.
    return state && !state->FromProtocol.testFlag(group) &&
           (state->*value)(RecordedImage(*view.State().image));
}

// Runs `set` for the whole series, whatever scope the reader has chosen.
void setForProtocol(TdView& view, const std::function<void()>& set) {
    const int scope = view.Display().Scope();
    view.Display().SetScope(0);
    // With a state, the change goes through RecordForProtocol(), which is what lets recorded()
    // tell it from the reader's own. Without one, there is nothing to record into.
    if (TdcmPRObj* state = view.PR())
        state->RecordForProtocol(set);
    else
        set();
    // The scope was only borrowed: later changes by the reader must again have the reach that the
    // reader chose.
    view.Display().SetScope(scope);
}

// Ends auto contrast for a series with a window that the reader has set.
void showRecordedWindow(TdView& view) {
    // A window that came from a protocol does not count, so auto contrast stays on for it.
    if (!recorded(view, PRGroup::Window, &TdcmPRObj::GetWindow)) return;
    view.FAutoContrast = false;
    view.UpdateView();
}

void log(const QString& text) {
    TLogger::getInstance()->Log(LOG_DEBUG, LogSource, text);
}

}  // namespace

// Opening studies drops the protocols kept for the former ones. Each change of a study gives the
// waiting series another chance to be hung.
HangingProtocols::HangingProtocols(const ViewerParts& parts) : m_parts(parts) {
    addCommands();
    connect(&parts.studies, &StudyModel::Opened, this, [this] { m_left.clear(); });
    connect(&parts.studies, &StudyModel::StudyChanged, this, &HangingProtocols::hangArrived);
}

// Below 0 when there is no main study; callers that can run without one test this first.
int HangingProtocols::mainIndex() const {
    return m_parts.studies.IndexOf(m_parts.placement.MainStudy());
}

void HangingProtocols::addCommands() {
    const QString menu = "Navigation1";
    HPPopup = m_parts.commands.AddMenu("HPPopup", "Hanging protocol", {}, true);
    // Makes the test for both commands. With 3 alternatives and number 2 in use, a step of 1 gives
    // 3, which is out of range, while a step of -1 gives 1 and is allowed.
    const auto has = [this](int step) {
        return [this, step] {
            return m_alternatives.size() > 1 && m_current + step >= 0 &&
                   m_current + step < m_alternatives.size();
        };
    };
    m_parts.commands.Add({.names = {"NextHangingProtokol1"},
                          .caption = "Next Hanging Protocol",
                          .menu = menu,
                          .run = [this] { choose(m_current + 1); },
                          .enabled = has(1)});
    m_parts.commands.Add({.names = {"PreviousHangingProtokol1"},
                          .caption = "Previous Hanging Protocol",
                          .menu = menu,
                          .run = [this] { choose(m_current - 1); },
                          .enabled = has(-1)});
}

// The key is built from the study's modalities, which come from outside, so the name must be plain
// before it becomes part of a path. Otherwise the path is empty, which find() takes as no file.
QString HangingProtocols::pathOf(const QString& key) const {
    const QString name = key + ".ini";
    if (!OutsideNames::isPlainName(name)) return {};
    return TConfig::GetInstance()->GetInfo()->HangingsDir() + name;
}

QString HangingProtocols::PathForStudy() const {
    if (mainIndex() < 0) return {};
    return pathOf(THangingProtocolClass::GetHPIniFilename(allSeries(), CountedSeries::Pictures));
}

// Gives a path only when counting all series leads to another file name than counting those with
// pictures, and that file exists.
QString HangingProtocols::OlderFileOfStudy() const {
    if (mainIndex() < 0) return {};
    const QString path = pathOf(THangingProtocolClass::GetHPIniFilename(allSeries(), CountedSeries::All));
    return path != PathForStudy() && QFile::exists(path) ? path : QString();
}

// Tries the present file, then the older one. A section for the study wins at once, even in the
// older file when the present one has only a general protocol. Of two general protocols the first
// is kept. `model` is filled by the match as a side effect.
std::optional<HangingProtocols::Source> HangingProtocols::find(THangingProtocolClass& model) const {
    const TStudyInfo study = StudyToMatch();
    std::optional<Source> general;
    // Older protocols were made for all series, also for those without pictures.
    for (const CountedSeries counted : {CountedSeries::Pictures, CountedSeries::All}) {
        // PathForStudy() names the file from the full list of series, so it is found even when
        // StudyToMatch() has emptied its list.
        const QString path = counted == CountedSeries::Pictures
                                 ? PathForStudy()
                                 : pathOf(THangingProtocolClass::GetHPIniFilename(study, counted));
        if (path.isEmpty() || !QFile::exists(path)) continue;
        const HangingProtocolFile file(path);
        const QString section = file.Match(model, study, counted);
        if (!section.isEmpty()) return Source{path, section};
        // An empty section marks the general protocol; the other methods tell the two kinds apart
        // by this.
        if (!general && file.HasGeneral()) general = Source{path, {}};
    }
    return general;
}

// Whether a specific protocol is there that does not rule already. A general one never counts. The
// local model keeps `m_model` unchanged, which still describes the screen.
bool HangingProtocols::HasBetterOne() const {
    THangingProtocolClass model;
    const auto source = find(model);
    const bool isRuling = PlacesSeries() && source == m_source;
    return source && !source->section.isEmpty() && !isRuling;
}

std::optional<StoredProtocol> HangingProtocols::Current() const {
    // `m_source` is read only behind this test, since it is empty when no protocol is in use.
    if (!PlacesSeries()) return {};
    return StoredProtocol{m_source->path, m_source->section, m_current};
}

HangingDefaults HangingProtocols::defaults() const {
    const TCustomSettings& custom = *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
    return {custom.AutoTileViews, custom.ShowBitmapOverlays, custom.ApplyEmbeddedVOILut};
}

// Joins the series that are here with those that a running retrieval has announced, so that a
// protocol can be found before everything has arrived. Each series UID from the retrieval is added
// only if it is not here yet.
TStudyInfo HangingProtocols::allSeries() const {
    TStudyInfo study = m_parts.studies.Study(mainIndex());
    study.Series.clear();
    if (const SeriesSource* source = m_parts.studies.Source(mainIndex()))
        study.Modalities = source->Study().Modalities;
    QSet<QString> here;
    for (const SeriesDescription& series : m_parts.studies.Series(mainIndex())) {
        TSeriesInfo info;
        info.SerDesc = series.description;
        info.SerModality = series.modality;
        info.SerInstUID = series.uid;
        study.Series.append(info);
        here.insert(series.uid);
    }
    const TDcmNetThreadHandler::Job job = TDcmNetThreadHandler::Instance().RunningRetrieve();
    // The running retrieval may be for another study, whose series must not be mixed in.
    if (job && job->CurrentSUID() == study.StudyInstanceUID)
        for (const TSeriesInfo& series : job->CurrentSeries())
            if (!here.contains(series.SerInstUID)) study.Series.append(series);
    return study;
}

// An empty list of series leaves a study with split series without a match. ApplyHangingProtocol()
// makes the same test before it starts.
TStudyInfo HangingProtocols::StudyToMatch() const {
    TStudyInfo study = allSeries();
    const QList<SeriesDescription>& series = m_parts.studies.Series(mainIndex());
    // No protocol fits a study with split series, since it is laid out automatically.
    if (std::any_of(series.cbegin(), series.cend(), [](const auto& one) { return one.sequences > 1; }))
        study.Series.clear();
    return study;
}

// Whether the search for a protocol can be trusted to see the whole study. True for a study that
// is not marked as broken off. Otherwise a retrieval of this very study must be running and have
// announced its series.
bool HangingProtocols::KnowsAllSeries() const {
    const QString studyUid = m_parts.placement.MainStudy();
    const std::optional<StudyPart> part = Archive::Instance().Parts()->Find(studyUid);
    if (!part || !part->IsBroken()) return true;
    const TDcmNetThreadHandler::Job job = TDcmNetThreadHandler::Instance().RunningRetrieve();
    if (!job || job->CurrentSUID() != studyUid) return false;
    QSet<QString> here;
    for (const SeriesDescription& series : m_parts.studies.Series(mainIndex())) here.insert(series.uid);
    const QList<TSeriesInfo> series = job->CurrentSeries();
    // An empty list means that the retrieval has not announced anything yet. A missing description
    // matters only for a series that is not here, since allSeries() takes the others from the
    // study itself.
    return !series.isEmpty() && std::none_of(series.begin(), series.end(), [&](const TSeriesInfo& one) {
        // Archives may leave out the description, without which no protocol can be found.
        return one.SerDesc.isEmpty() && !here.contains(one.SerInstUID);
    });
}

// Ends the protocol and gives the reader's own settings and tools back. Can be called when none is
// in use.
void HangingProtocols::Forget() {
    m_model.Clear();
    m_source.reset();
    m_alternatives.clear();
    m_current = 0;
    m_isOnOneMonitor = false;
    m_awaited.clear();
    m_tools.clear();
    m_parts.viewCommands.EndRule();
    loadToolBar({});
    // The exchange empties the stored value as it is put back, so a second call cannot overwrite
    // what the reader has set since.
    if (m_readersAutoContrast) m_parts.data.autoContrast = *std::exchange(m_readersAutoContrast, {});
    fillPopup();
}

void HangingProtocols::Keep() {
    const QString studyUid = m_parts.placement.MainStudy();
    // The old entry goes first, because emplace() would leave an existing one unchanged.
    m_left.erase(studyUid);
    if (!m_readersAutoContrast) return;  // no protocol is in use
    m_left.emplace(studyUid, Ruling{std::move(m_model), m_source, m_alternatives, m_current,
                                    m_parts.viewCommands.ChoiceFor(studyUid), m_parts.data.autoContrast,
                                    m_isOnOneMonitor, m_tools});
    // The model was moved away, so it gets a defined empty state. `m_readersAutoContrast` stays
    // filled, so that Forget() can still give the reader's value back.
    m_model = {};
}

// Puts back what Keep() stored for the main study, without hanging any series. Does nothing when
// nothing was kept.
void HangingProtocols::BringBack() {
    const QString studyUid = m_parts.placement.MainStudy();
    const auto kept = m_left.find(studyUid);
    if (kept == m_left.end()) return;
    Ruling& ruling = kept->second;
    m_model = std::move(ruling.model);
    m_source = ruling.source;
    m_alternatives = ruling.alternatives;
    m_current = ruling.current;
    m_isOnOneMonitor = ruling.isOnOneMonitor;
    m_parts.viewCommands.Rule(studyUid, ruling.choice);
    // Sets the protocol's auto contrast and keeps the former value as the reader's. This is right
    // only if no other protocol rules at this moment, so Forget() has to come before.
    m_readersAutoContrast = std::exchange(m_parts.data.autoContrast, ruling.autoContrast);
    // A copy, since `ruling` refers into the entry that is erased next.
    const QStringList tools = ruling.tools;
    m_left.erase(kept);
    fillPopup();
    showTools(HangingProtocolFile(m_source->path), tools);
    m_parts.commands.Refresh();
}

// False when the series are split or no protocol fits; the screen's layout is then left to the
// caller. Without an index, the alternative is chosen to fit the monitors.
bool HangingProtocols::ApplyHangingProtocol(std::optional<int> protocolIndex) {
    // The grid now comes from the protocol, so the study no longer counts as one with the reader's
    // own grid.
    m_parts.placement.WithReadersGrid.remove(m_parts.placement.MainStudy());
    const QList<SeriesDescription>& series = m_parts.studies.Series(mainIndex());
    if (std::any_of(series.cbegin(), series.cend(), [](const auto& one) { return one.sequences > 1; }))
        return false;
    // Fills `m_model` with the study's series as well, which the log lines and applySpecific()
    // use.
    const std::optional<Source> source = find(m_model);
    log("Comprehensive series description is: " + m_model.FStudyDescr);
    if (m_model.FUseSubstrings)
        log("Modified series descriptions after substring match: " + m_model.StudyDescription());
    if (!source || (protocolIndex && source->section.isEmpty())) {  // the general one has no alternatives
        // The search may have filled the model, though no protocol is in use.
        m_model.Clear();
        return false;
    }
    const HangingProtocolFile file(source->path);
    m_source = source;
    m_current = protocolIndex.value_or(fittingAlternative(file, source->section));
    // The reader's own grids are put back into the settings afterwards.
    TCustomSettings& custom = *TConfig::GetInstance()->GetInfo()->GetCustomSettings();
    const auto own = std::pair(custom.CurrentMonitor1Split, custom.CurrentMonitor2Split);
    // Series still awaited belong to the places of the former protocol.
    m_awaited.clear();
    m_waits = std::make_unique<QObject>();  // drops work that still waits for the former protocol
    if (source->section.isEmpty())
        applyGeneral(file);
    else
        applySpecific(file, source->section);
    std::tie(custom.CurrentMonitor1Split, custom.CurrentMonitor2Split) = own;
    m_parts.commands.Refresh();
    return true;
}

// With two monitors the loop does not run and the first alternative is taken. With one monitor it
// is the first that fits: if number 0 needs two monitors and number 1 does not, the result is 1.
// If none fits, it is 0, and applySpecific() converts that one for a single monitor.
int HangingProtocols::fittingAlternative(const HangingProtocolFile& file, const QString& section) const {
    const int count = section.isEmpty() ? 0 : int(file.Alternatives(section).size());
    for (int i = 0; i < count && !m_parts.views.DualMonitor(); ++i)
        if (!NeedsTwoMonitors(file.Read(section, i, defaults()))) return i;
    return 0;
}

// Needs `m_model` filled by find(), since the places of the protocol are matched to the entries
// there.
void HangingProtocols::applySpecific(const HangingProtocolFile& file, const QString& section) {
    m_alternatives = file.Alternatives(section);
    m_current = std::min(m_current, int(m_alternatives.size()) - 1);  // some may have been deleted
    fillPopup();
    HangingProtocol protocol = file.Read(section, m_current, defaults());
    log("Specific protocol found with name: " + protocol.name);
    m_isOnOneMonitor = !m_parts.views.DualMonitor() && NeedsTwoMonitors(protocol);
    if (m_isOnOneMonitor) protocol = OnOneMonitor(protocol);
    showTools(file, protocol.tools);
    m_parts.placement.SetSplitView(protocol.monitor1->x(), protocol.monitor1->y(), 1);
    if (m_parts.views.DualMonitor())
        m_parts.placement.SetSplitView(protocol.monitor2->x(), protocol.monitor2->y(), 2);
    // Must come before the series are hung, because hang() reads the auto contrast that is set
    // here.
    applyCommon(protocol);
    // Series with the same description take their places in the order of the study. When there are more
    // places than series, the first series takes the rest, too.
    QHash<QString, int> met;
    for (const HangingProtocol::Series& series : protocol.series) {
        const QString key = m_model.SubStringMatch(series.key);
        // `met` counts the places given out for each key. If a key has three places and the study
        // two such series, the places ask for numbers 0, 1 and 2; the third finds no entry and
        // gets a new one with the UID of the first series.
        THPArray* entry = m_model.Find(key, met[key]++);
        const THPArray* first = m_model.Find(key);
        // The protocol names a series that the study does not have, so its place stays empty.
        if (!first) continue;
        const QString uid = (entry ? entry : first)->FSerInstUID;
        if (!entry) entry = m_model.Add(key, std::make_unique<THPArray>());
        *entry = series.hanging;
        // The assignment above replaced the whole entry, and a protocol from a file has no series
        // UID.
        entry->FSerInstUID = uid;
    }
    placeSeries();
    // The mode is set after the series are in their places, since only views with images can be coupled.
    emit ModeWanted(protocol.presentationMode);
}

void HangingProtocols::applyGeneral(const HangingProtocolFile& file) {
    log("No specific protocol found, applying modality specific hanging.");
    // No series has a place of its own here. The search has filled the model, so its entries must
    // go before the general values are set.
    m_model.Clear();
    const HangingProtocol protocol = file.ReadGeneral(m_current, defaults());
    showTools(file, {});
    m_model.FWindowType = protocol.defaultWindowing;
    m_model.FZoomType = protocol.defaultZoom;
    if (protocol.autoLayout)
        m_parts.placement.ApplyAutoSplitLayout();
    else
        m_parts.placement.RestoreMonitorSplits();
    // A grid given in the protocol goes over the layout chosen above.
    if (protocol.monitor1) m_parts.placement.SetSplitView(protocol.monitor1->x(), protocol.monitor1->y(), 1);
    if (protocol.monitor2 && m_parts.views.DualMonitor())
        m_parts.placement.SetSplitView(protocol.monitor2->x(), protocol.monitor2->y(), 2);
    if (protocol.presentationMode == 2) {  // one view that shows the grid as tiles of its series
        // The grid is read before it is reduced to one view: a grid of 3 by 2 becomes one view
        // with 3 by 2 tiles.
        const QPoint grid = m_parts.views.Grid(1);
        TdView* view = m_parts.views.View(1);
        m_parts.views.SetActiveView(view);
        m_parts.placement.SetSplitView(1, 1, 1);
        view->SetTiling(grid.x(), grid.y());
    }
    // Comes before the series are loaded, since it sets auto contrast only on views that are still
    // empty.
    applyCommon(protocol);
    m_parts.placement.IsPlaced = true;
    m_parts.placement.AutoLoadSeries(1);
    if (m_parts.views.DualMonitor()) m_parts.placement.AutoLoadSeries(2);
    emit ModeWanted(protocol.presentationMode);
    // Comes after loading, because whenShown() remembers the series that the view holds at the
    // time of the call.
    for (TdView* view : m_parts.views.VisibleViews())
        whenShown(view, [view, isWhole = protocol.defaultZoom == 1] {
            if (isWhole && !recorded(*view, PRGroup::Area, &TdcmPRObj::GetFieldOfView))
                view->Display().AdjustImageToZoomPct(100);
            if (view->FAutoContrast) showRecordedWindow(*view);
        });
}

void HangingProtocols::applyCommon(const HangingProtocol& protocol) {
    // A number outside the table leaves the reader's present tool as it is.
    if (protocol.defaultTool >= 0 && protocol.defaultTool < int(std::size(defaultTools)))
        m_parts.tools.Choose(defaultTools[protocol.defaultTool]);
    const QString studyUid = m_parts.placement.MainStudy();
    ViewChoice choice = m_parts.viewCommands.Own();
    choice.texts = protocol.textOverlay;
    choice.bitmapOverlay = protocol.bitmapOverlay;
    // Other values, such as 2 for auto contrast, leave the choice of the look-up table alone.
    if (protocol.defaultWindowing == 0 || protocol.defaultWindowing == 1)
        choice.voiLut = protocol.defaultWindowing == 0;
    // Each stored scope other than 0 becomes 1, so a 5 in the file also means one image. With
    // `FSkipScopeChange` the present scope stays.
    choice.scope = FSkipScopeChange      ? m_parts.viewCommands.ChoiceFor(studyUid).scope
                   : protocol.scope == 0 ? 0
                                         : 1;
    m_parts.viewCommands.Rule(studyUid, choice);
    // Only the first protocol stores the value. On a change to another alternative, the setting is
    // already that of a protocol and would be taken for the reader's.
    if (!m_readersAutoContrast) m_readersAutoContrast = m_parts.data.autoContrast;
    m_parts.data.autoContrast = protocol.defaultWindowing == 2;
    // Views that show a file keep their state; empty ones must have it before their first picture.
    for (TdView* view : m_parts.views.Views())
        if (view->Filename().isEmpty()) view->FAutoContrast = m_parts.data.autoContrast;
}

// Describes the present screen as a protocol. Series that are in no view are listed as well, but
// take no place.
HangingProtocol HangingProtocols::FromScreen(const TStudyInfo& study) const {
    HangingProtocol protocol;
    protocol.monitor1 = m_parts.views.Grid(1);
    if (m_parts.views.DualMonitor()) protocol.monitor2 = m_parts.views.Grid(2);
    protocol.presentationMode = m_parts.sideBar.ToolbarMode();
    // A tool that is not in the table has no number to store, so the default of 0 remains.
    const auto tool = std::find(std::begin(defaultTools), std::end(defaultTools), m_parts.tools.Chosen());
    if (tool != std::end(defaultTools)) protocol.defaultTool = int(tool - std::begin(defaultTools));
    const QString studyUid = m_parts.placement.MainStudy();
    const ViewChoice choice = m_parts.viewCommands.ChoiceFor(studyUid);
    protocol.textOverlay = choice.texts;
    protocol.bitmapOverlay = choice.bitmapOverlay;
    // Auto contrast goes before the look-up table: with both on, 2 is stored.
    protocol.defaultWindowing = m_parts.data.autoContrast ? 2 : choice.voiLut ? 0 : 1;
    protocol.scope = choice.scope;
    protocol.tools = m_parts.toolPanel.VisibleTools();
    protocol.autoLayout = defaults().autoLayout;

    const HangingProtocolFile file(PathForStudy());
    if (file.HasGeneral()) {  // the screen does not show autoLayout and defaultZoom
        const HangingProtocol general = file.ReadGeneral(0, defaults());
        protocol.autoLayout = general.autoLayout;
        protocol.defaultZoom = general.defaultZoom;
    }
    // The reader has set this grid by hand, so an automatic layout must not replace it.
    if (m_parts.placement.WithReadersGrid.contains(studyUid)) protocol.autoLayout = false;
    // A model of its own, since `m_model` belongs to the protocol in use. Only the entries from
    // the match are needed, not the section that it returns.
    THangingProtocolClass model;
    file.Match(model, study);
    for (int i = 0; i < model.Count(); ++i) {
        const THPArray* entry = nullptr;
        const QString key = model.GetDescrAt(i, entry);
        protocol.series.append({key, *entry});
    }
    for (TdView* view : m_parts.views.VisibleViews()) {
        const SeriesPlace place = m_parts.placement.PlaceOf(view);
        const auto series =
            std::find_if(protocol.series.begin(), protocol.series.end(), [&](const auto& one) {
                return place.studyUid == studyUid && one.hanging.FSerInstUID == place.seriesUid;
            });
        if (series == protocol.series.end()) continue;
        // A position below 1 means that the series has not been given a view yet.
        if (series->hanging.FPosition < 1) {
            takeFrom(view, series->hanging);
        } else {  // the same series is in another view, too
            // The first entry keeps its place and a changed copy is added with the same key.
            // applySpecific() later gives such extra places to the first series with that key.
            // `series` must not be used after the append, which may move the list.
            HangingProtocol::Series again = *series;
            takeFrom(view, again.hanging);
            protocol.series.append(again);
        }
    }
    return protocol;
}

// Writes the picture's present values in the form that hang() reads back. `FSerInstUID` must be
// set already, since the window type is looked up by it.
void HangingProtocols::takeFrom(TdView* view, THPArray& entry) const {
    const ViewDisplay& display = view->GetActiveView()->Display();
    // Set first, because the position depends on it: a single view on monitor 2 is stored as
    // `PerMonitor` + 1.
    entry.FMonitor = m_parts.views.MonitorOf(view);
    // The only view on a monitor can have any number. Protocols store it as the monitor's first view.
    entry.FPosition = m_parts.views.Grid(entry.FMonitor) == QPoint(1, 1)
                          ? (entry.FMonitor - 1) * ViewPool::PerMonitor + 1
                          : m_parts.views.NumberOf(view);
    entry.SetTiling(view->GetTilingAsString());
    // The angle of a flipped picture is not stored; 0 takes its place.
    const bool isFlipped = display.ImageFlipRight() || display.ImageFlipDown();
    entry.FRotation = isFlipped ? 0 : int(std::lrint(display.ImageRotationAngle()));
    entry.FZoom = display.ImageZoomPct();
    // 0 fits the picture in, 1 is the original size, and 2 uses the stored percentage: 100 gives
    // 1, and 150 gives 2.
    entry.FZoomType = display.FitInZoom() ? 0 : entry.FZoom == 100 ? 1 : 2;
    entry.FWidth = int(std::lrint(display.WindowWidth()));
    entry.FCenter = int(std::lrint(display.WindowCenter()));
    // 1 stands for auto contrast. Width and center are stored in any case, but hang() uses them
    // only for type 2.
    entry.FWindowType = view->FAutoContrast ? 1 : windowTypeOf(entry.FSerInstUID);
}

// The window type that the present protocol has for the series, since the picture does not tell why it has
// its window.
int HangingProtocols::windowTypeOf(const QString& seriesUid) const {
    for (int i = 0; i < m_model.Count(); ++i) {
        const THPArray* entry = nullptr;
        m_model.GetDescrAt(i, entry);
        if (entry->FSerInstUID == seriesUid) return entry->FWindowType;
    }
    // With 0, hang() neither turns on auto contrast nor sets the stored window.
    return 0;
}

// Entries whose view does not exist or is hidden are left out. Those whose series has no images
// yet are put on the waiting list, and hangArrived() tries them again.
void HangingProtocols::placeSeries() {
    for (int i = 0; i < m_model.Count(); ++i) {
        const THPArray* entry = nullptr;
        m_model.GetDescrAt(i, entry);
        TdView* view = m_parts.views.View(entry->FPosition);
        const SeriesPlace place{m_parts.placement.MainStudy(), entry->FSerInstUID};
        if (view && !view->isHidden() && !hang(view, place, *entry)) m_awaited += {view, place, *entry};
    }
    m_parts.placement.Frame(m_parts.placement.MainStudy());
}

// Hangs series whose first images have arrived. Views were left empty for them. A view that the reader has
// used since is left alone.
void HangingProtocols::hangArrived() {
    // An entry leaves the list when its view is no longer free or when its series has been hung.
    // It stays while the view is free and there are still no images.
    m_awaited.removeIf([this](const Awaited& one) {
        const bool isFree =
            !one.view->isHidden() && one.view->Filename().isEmpty() && !m_parts.placement.IsCleared(one.view);
        return !isFree || hang(one.view, one.place, one.hanging);
    });
}

// Hangs a series in the view. False when it has no images.
bool HangingProtocols::hang(TdView* view, const SeriesPlace& place, const THPArray& entry) {
    // Set before loading, so that the first picture gets the right contrast; whenShown() sets it
    // back to the general setting afterwards.
    view->FAutoContrast = m_parts.data.autoContrast || entry.FWindowType == 1;
    if (!m_parts.placement.LoadSeriesIntoView(view, place)) return false;
    // The action may run much later, so it holds its own copy of the entry: the model may have
    // been cleared by then.
    whenShown(view, [this, view, entry] {
        ViewDisplay& display = view->Display();
        if (!recorded(*view, PRGroup::Turn, &TdcmPRObj::GetTurn))
            display.SetImageRotationAngle(entry.FRotation);
        // The type is tested as well, since whenShown() has already reset `FAutoContrast` for a
        // series that had it by its entry alone.
        if (entry.FWindowType == 1 || view->FAutoContrast) showRecordedWindow(*view);
        // A width of 0 or less is no usable window, so the picture keeps the one it has.
        if (entry.FWindowType == 2 && entry.FWidth > 0 &&
            !recorded(*view, PRGroup::Window, &TdcmPRObj::GetWindow)) {
            // The window holds for all images, whatever window each image has of its own.
            const bool isDynamic = std::exchange(view->DynWindow, false);
            display.SetWindow(entry.FWidth, entry.FCenter);
            view->DynWindow = isDynamic;
        }
        // Type 2 is capped: 2500 becomes 2000. Fitting in gives 0, which falls below the limit of
        // 5 along with tiny stored values, and the zoom is then left as it is.
        const int zoom = entry.FZoomType == 1 ? 100 : entry.FZoomType == 2 ? std::min(entry.FZoom, 2000) : 0;
        if (zoom >= 5 && !recorded(*view, PRGroup::Area, &TdcmPRObj::GetFieldOfView))
            display.AdjustImageToZoomPct(zoom);
        // The tiles come last, since they take over the values recorded for the series.
        const QPoint tiles = entry.GetTiling();
        // Keeps each direction between 1 and 5: a stored 0 becomes 1, and a 7 becomes 5.
        view->SetTiling(std::clamp(tiles.x(), 1, 5), std::clamp(tiles.y(), 1, 5));
        if (view != m_parts.views.ActiveView()) view->DisableTileViewFrames();
    });
    // True as soon as the series is loaded; the settings above may still be waiting for the
    // picture.
    return true;
}

// Runs `action` once: before the view paints the first picture of its series, or at once when the picture is
// there already. Does not run it when the view has got another series. Also ends the auto contrast of the
// first picture.
void HangingProtocols::whenShown(TdView* view, std::function<void()> action) {
    // Remembered now and compared later, so that settings for this series do not reach another one
    // loaded into the view in the meantime.
    const SeriesPlace place = m_parts.placement.PlaceOf(view);
    const auto finish = [this, view, place, action] {
        view->FAutoContrast = m_parts.data.autoContrast;
        if (m_parts.placement.PlaceOf(view) == place) setForProtocol(*view, action);
    };
    if (view->HasImage() && !view->IsLoading()) return finish();
    // Belongs to `m_waits`, so the next protocol ends this wait by replacing that object.
    auto* once = new QObject(m_waits.get());
    connect(view, &TdView::StateChanged, once, [view, once, finish] {
        if (!view->HasImage() || view->IsLoading()) return;
        // Disconnected before the action runs, since the action changes the view and could raise
        // the signal again, while deleteLater() takes effect only afterwards.
        disconnect(view, nullptr, once, nullptr);
        once->deleteLater();
        finish();
    });
}

// Fills the tool panel with the protocol's own tools, else with those of its file, else with the reader's.
void HangingProtocols::showTools(const HangingProtocolFile& file, const QStringList& own) {
    // Remembered for Keep(), so that BringBack() can show the same tools again.
    m_tools = own;
    if (!own.isEmpty())
        m_parts.toolPanel.SetTools(own);
    else
        loadToolBar(file.HasToolBar() ? file.Path() : QString());
}

// Fills the tool panel with the tools of a protocol file or, for an empty path, with the reader's own.
void HangingProtocols::loadToolBar(const QString& protocol) {
    const QString own = TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "DefaultTools.ini";
    m_parts.toolPanel.UpdateNyToolPanel(protocol.isEmpty() ? own : protocol, Folders::isDiscEdition());
}

// Only announces the wish; the receiver of the signal has to apply the protocol. Numbers out of
// range are ignored.
void HangingProtocols::choose(int protocolIndex) {
    if (protocolIndex >= 0 && protocolIndex < m_alternatives.size()) emit AlternativeChosen(protocolIndex);
}

// Must follow each change of `m_alternatives`, since the entries hold their numbers. With fewer
// than two there is nothing to choose, so the button loses its menu.
void HangingProtocols::fillPopup() {
    if (!HPPopup) return;
    HPPopup->clear();
    m_parts.toolPanel.SetMenu("HangingBtn", m_alternatives.size() < 2 ? nullptr : HPPopup);
    if (m_alternatives.size() < 2) return;
    for (int i = 0; i < m_alternatives.size(); ++i)
        HPPopup->addAction(AsCaption(m_alternatives[i]), this, [this, i] { choose(i); });
}
