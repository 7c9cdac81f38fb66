#include "picture/states/PrivatePRContainer.h"

#include <QFileInfo>
#include <algorithm>
#include <tuple>

#include "dicom/DcmHdrObj.h"
#include "picture/states/PresentationElements.h"

QString TprivatePRContainer::GetSerInstUIDofItem(int index) const {
    return index >= 0 && index < ItemCount() ? m_states[size_t(index)].seriesUid : QString();
}

TdcmPRObj* TprivatePRContainer::GetPRObj(int index) const {
    return index >= 0 && index < ItemCount() ? m_states[size_t(index)].state.get() : nullptr;
}

TdcmPRObj* TprivatePRContainer::GetPRObj(const QString& seriesUid) const {
    return GetPRObj(m_bySeries.value(seriesUid, -1));
}

TdcmPRObj* TprivatePRContainer::GetPRObj(const TdcmHdrObj& image) const {
    return GetPRObj(image.ReadTagValue(PRTag::SeriesInstanceUid));
}

TdcmPRObj* TprivatePRContainer::AddPS(const QString& seriesUid, const QString& studyUid) {
    TdcmPRObj* state = GetPRObj(seriesUid);
    if (!state) {
        auto made = std::make_unique<TdcmPRObj>();
        made->CreateNewPRObject();
        state = made.get();
        m_bySeries.insert(seriesUid, ItemCount());
        m_states.push_back({seriesUid, studyUid, std::move(made)});
    }
    QString& known = m_states[size_t(m_bySeries.value(seriesUid))].studyUid;
    if (known.isEmpty()) known = studyUid;
    return state;
}

TdcmPRObj* TprivatePRContainer::AddPS(const TdcmHdrObj& image) {
    TdcmPRObj* state =
        AddPS(image.ReadTagValue(PRTag::SeriesInstanceUid), image.ReadTagValue(PRTag::StudyInstanceUid));
    if (state->StudyUID().isEmpty()) state->AssignStudyLevelTags(image);
    return state;
}

bool TprivatePRContainer::AddPSFromFile(const QString& file, int& scope) {
    AddPSFromFiles({file}, scope);
    return scope >= 0;
}

void TprivatePRContainer::AddPSFromFiles(const QStringList& files, int& scope) {
    AddStates(ReadStates(files), scope);
}

std::vector<std::unique_ptr<TdcmPRObj>> TprivatePRContainer::ReadStates(const QStringList& files,
                                                                        const QDateTime& since) {
    std::vector<std::unique_ptr<TdcmPRObj>> loaded;
    for (const QString& file : files) {
        if (since.isValid() && QFileInfo(file).metadataChangeTime() <= since) continue;
        if (auto state = std::make_unique<TdcmPRObj>(file); state->FLoadedFromFile && state->IsOwn())
            loaded.push_back(std::move(state));
    }
    const auto age = [](const TdcmPRObj& state) {
        return std::tuple(state.Dataset->ReadTagValue(PRTag::PresentationCreationDate),
                          state.Dataset->ReadTagValue(PRTag::PresentationCreationTime), state.Number);
    };
    std::stable_sort(loaded.begin(), loaded.end(),
                     [&](const auto& a, const auto& b) { return age(*a) < age(*b); });
    return loaded;
}

void TprivatePRContainer::AddStates(const std::vector<std::unique_ptr<TdcmPRObj>>& loaded, int& scope) {
    scope = loaded.empty() ? -1 : loaded.front()->Scope();
    for (const auto& state : loaded) {
        if (state->Scope() != scope) scope = -1;
        for (const QString& series : state->ReferencedSeries())
            AddPS(series, state->StudyUID())->Override(*state, series);
    }
}

void TprivatePRContainer::TakeMeasurements(const MeasurementStore& store, const QSet<QString>& studyUids) {
    for (const Item& item : m_states)
        if (studyUids.contains(item.studyUid)) item.state->AddMeasurements(store);
}

void TprivatePRContainer::AddMeasurementsTo(MeasurementStore& store, const QString& studyUid) const {
    for (const Item& item : m_states)
        if (item.studyUid == studyUid) item.state->AddPrivateTagToList(store);
}

TdcmPRObj* TprivatePRContainer::GetRefPRObj(const QString& sopUid, PRImage& image) const {
    for (const Item& item : m_states)
        if (const auto reference = item.state->FindReference(sopUid)) {
            image = *reference;
            return item.state.get();
        }
    return nullptr;
}

void TprivatePRContainer::ResetStudy(const QString& studyUid) {
    for (const Item& item : m_states)
        if (item.studyUid == studyUid)
            item.state->Clear(PRGroups(PRGroup::All) & ~PRGroups(PRGroup::Filters));
}

QSet<QString> TprivatePRContainer::ChangedStudies() const {
    QSet<QString> studies;
    for (const Item& item : m_states)
        if (item.state->Active || item.state->IsBeingStored) studies.insert(item.studyUid);
    return studies;
}

QStringList TprivatePRContainer::StudiesWithNewFindings() const {
    QStringList studies;
    for (const Item& item : m_states)
        if (item.state->HasNewFindings && !studies.contains(item.studyUid)) studies << item.studyUid;
    return studies;
}

void TprivatePRContainer::Keep(const QSet<QString>& studyUids) {
    std::erase_if(m_states, [&](const Item& item) { return !studyUids.contains(item.studyUid); });
    m_bySeries.clear();
    for (int index = 0; index < ItemCount(); ++index)
        m_bySeries.insert(m_states[size_t(index)].seriesUid, index);
    m_loadedStudies.clear();
}

std::shared_ptr<const TprivatePRContainer> TprivatePRContainer::Copy() const {
    auto copy = std::make_shared<TprivatePRContainer>();
    for (const Item& item : m_states) {
        auto state = std::make_unique<TdcmPRObj>();
        state->TakeFrom(*item.state, PRGroup::All);
        copy->m_states.push_back({item.seriesUid, item.studyUid, std::move(state)});
    }
    copy->m_bySeries = m_bySeries;
    return copy;
}
