/*
 * Holds one presentation state for each series, in a list with an index from series UID to place.
 * States from files are merged in order of age, so that later ones override earlier ones. The
 * index has to be rebuilt whenever states are removed from the list.
 */
#include "picture/states/PrivatePRContainer.h"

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

// An unknown series gives place -1, for which the other overload returns null.
TdcmPRObj* TprivatePRContainer::GetPRObj(const QString& seriesUid) const {
    return GetPRObj(m_bySeries.value(seriesUid, -1));
}

// The container owns the returned state. The pointer survives additions, since the list moves the
// owning pointers and not the states, but not removal by KeepChanged or Clear.
TdcmPRObj* TprivatePRContainer::AddPS(const QString& seriesUid) {
    if (TdcmPRObj* known = GetPRObj(seriesUid)) return known;
    auto made = std::make_unique<TdcmPRObj>();
    made->CreateNewPRObject();
    m_bySeries.insert(seriesUid, ItemCount());
    m_states.push_back({seriesUid, std::move(made)});
    return m_states.back().state.get();
}

// A false result can also mean that the state was merged but has a negative scope.
bool TprivatePRContainer::AddPSFromFile(const QString& file, int& scope) {
    AddPSFromFiles({file}, scope);
    return scope >= 0;
}

void TprivatePRContainer::AddPSFromFiles(const QStringList& files, int& scope) {
    std::vector<std::unique_ptr<TdcmPRObj>> loaded;
    for (const QString& file : files)
        if (auto state = std::make_unique<TdcmPRObj>(file); state->FLoadedFromFile && state->IsOwn())
            loaded.push_back(std::move(state));
    const auto age = [](const TdcmPRObj& state) {
        // Dates and times are compared as text, and the number decides between equal ones.
        return std::tuple(state.Dataset->ReadTagValue(PRTag::PresentationCreationDate),
                          state.Dataset->ReadTagValue(PRTag::PresentationCreationTime), state.Number);
    };
    std::stable_sort(loaded.begin(), loaded.end(),
                     [&](const auto& a, const auto& b) { return age(*a) < age(*b); });
    scope = loaded.empty() ? -1 : loaded.front()->Scope();
    for (const auto& state : loaded) {
        // The scope is reported if all loaded states agree on it, else -1.
        if (state->Scope() != scope) scope = -1;
        for (const QString& series : state->ReferencedSeries()) AddPS(series)->Override(*state, series);
    }
}

void TprivatePRContainer::KeepChanged() {
    std::erase_if(m_states, [](const Item& item) { return !item.state->Changed; });
    m_bySeries.clear();
    // Removal shifts the places, so the index is built anew.
    for (int index = 0; index < ItemCount(); ++index)
        m_bySeries.insert(m_states[size_t(index)].seriesUid, index);
    for (const Item& item : m_states) {
        item.state->FLoadedFromFile = false;
        // The complement selects the groups without changes, so the changed ones remain.
        item.state->Clear(~item.state->Changed);
    }
}

void TprivatePRContainer::Clear() {
    m_states.clear();
    m_bySeries.clear();
}

std::unique_ptr<TdcmPRObj> TprivatePRContainer::CopyOf(const QString& seriesUid) const {
    auto copy = std::make_unique<TdcmPRObj>();
    if (const TdcmPRObj* state = GetPRObj(seriesUid))
        copy->TakeFrom(*state, PRGroup::All);
    else
        copy->CreateNewPRObject();
    return copy;
}

std::shared_ptr<const TprivatePRContainer> TprivatePRContainer::Copy() const {
    auto copy = std::make_shared<TprivatePRContainer>();
    for (const Item& item : m_states) copy->m_states.push_back({item.seriesUid, CopyOf(item.seriesUid)});
    // The copies are in the same order, so the index fits them as it is.
    copy->m_bySeries = m_bySeries;
    return copy;
}
