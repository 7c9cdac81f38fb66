/*
 * Reduces a study to names that can be looked up: the name of a protocol file, from its
 * modalities, and the name of a section, from the descriptions of its series. Match turns each
 * description into a key by normalizing it and replacing it with a matching substring, stores an
 * entry for it and joins the sorted keys; StudyDescription then gives the section name. Match uses
 * the substrings, so SetSubStrings has to run before it.
 */
#include "viewer/hanging/HangingProtocol.h"

#include <QRegularExpression>
#include <algorithm>

#include "database/StudyInfo.h"
#include "dicom/Modalities.h"

namespace {

// Compares texts without case, then by character codes, so that the order is the same on every computer.
bool comesBefore(const QString& a, const QString& b) {
    const int order = a.compare(b, Qt::CaseInsensitive);
    return order != 0 ? order < 0 : a < b;
}

// Nine digits at most keep the number within an int. Text without leading digits gives 0, and
// "12a" gives 12.
int leadingNumber(const QString& text) {
    static const QRegularExpression number("^\\s*([+-]?\\d{1,9})");
    return number.match(text).captured(1).toInt();
}

bool isKeyCharacter(QChar c) {
    return (c.unicode() < 128 && c.isLetterOrNumber()) || QStringLiteral("+-/\\").contains(c);
}

}  // namespace

QPoint THPArray::GetTiling() const {
    const qsizetype cross = FTiling.indexOf('X');
    if (cross < 0) return {1, 1};
    return {leadingNumber(FTiling.left(cross)), leadingNumber(FTiling.mid(cross + 1))};
}

// "MR\CT\MR" is sorted to CT, MR, MR and gives "CTMR". An empty text splits into one empty part,
// so last() is valid, and the result is empty.
QString THangingProtocolClass::GetHPIniFilename(const QString& modalities) {
    QStringList parts = modalities.split('\\');
    if (parts.last().isEmpty()) parts.removeLast();
    std::stable_sort(parts.begin(), parts.end(), [](const QString& a, const QString& b) {
        return a.compare(b, Qt::CaseInsensitive) < 0;
    });
    QString key;
    for (qsizetype i = 0; i < parts.size(); ++i) {
        const bool again = i > 0 && parts[i].compare(parts[i - 1], Qt::CaseInsensitive) == 0;
        if (!again && parts[i].trimmed() != "PR") key += parts[i];
    }
    return key.trimmed();
}

bool THangingProtocolClass::Counts(const TSeriesInfo& series, const TStudyInfo& study,
                                   CountedSeries counted) {
    const QString& modality = series.SerModality;
    if (modality == "PR") return false;
    if (counted == CountedSeries::All) return true;
    const auto isOfDevice = [](const QString& one) {
        return HoldsPictures(one) && !QStringList{"SR", "DOC", "OT"}.contains(one);
    };
    // OT counts when the study has no series of a device: beside a CT series it is left out, alone
    // it determines the kind.
    return isOfDevice(modality) || (modality == "OT" && std::none_of(study.Series.begin(), study.Series.end(),
                                                                     [&](const auto& other) {
                                                                         return isOfDevice(other.SerModality);
                                                                     }));
}

QString THangingProtocolClass::GetHPIniFilename(const TStudyInfo& study, CountedSeries counted) {
    QStringList modalities;
    // With All the list stays empty, so the name comes from the modalities of the study itself, as
    // it does when no series counts.
    for (const TSeriesInfo& series : study.Series)
        if (counted == CountedSeries::Pictures && Counts(series, study, counted))
            modalities << series.SerModality;
    modalities.removeAll(QString());
    return GetHPIniFilename(modalities.isEmpty() ? study.Modalities : modalities.join('\\'));
}

QString THangingProtocolClass::NormalizeSeriesDescription(const QString& description) {
    QString key = description.trimmed();
    for (QChar& c : key)
        if (!isKeyCharacter(c)) c = '.';
    // "T2 (ax)" first becomes "T2..ax." and then "T2..ax". A lone "." stays, or the key would be
    // empty.
    if (key.size() >= 2 && key.endsWith('.')) key.chop(1);
    return key;
}

void THangingProtocolClass::Clear() {
    FList.clear();
    FStudyDescr.clear();
    FWindowType = FZoomType = 0;
}

void THangingProtocolClass::Match(const TStudyInfo& study, CountedSeries counted) {
    Clear();
    QStringList keys;
    const auto hasName = [&](const TSeriesInfo& series) {
        return !series.SerDesc.isEmpty() && Counts(series, study, counted);
    };
    // When no series of the study has a description, the modality takes its place. When only some have none,
    // these series are left out, as they are in stored protocols.
    const bool isNamed = std::any_of(study.Series.begin(), study.Series.end(), hasName);
    for (const TSeriesInfo& series : study.Series) {
        const QString& name = isNamed ? series.SerDesc : series.SerModality;
        if (name.isEmpty() || !Counts(series, study, counted)) continue;
        const QString key = SubStringMatch(NormalizeSeriesDescription(name));
        // Series with equal keys each get their own entry; Find tells them apart by its count.
        Add(key, std::make_unique<THPArray>())->FSerInstUID = series.SerInstUID;
        keys.append(key);
    }
    std::sort(keys.begin(), keys.end(), comesBefore);
    FStudyDescr = JoinCommaText(keys);
    // A description of blanks gives an empty key, which sorts to the front and would leave a
    // leading comma.
    if (FStudyDescr.startsWith(',')) FStudyDescr.remove(0, 1);
}

// The pointer stays valid while the list grows, since the entries are held by unique_ptr; Clear
// and Match end it.
THPArray* THangingProtocolClass::Add(const QString& key, std::unique_ptr<THPArray> entry) {
    FList.push_back({key, std::move(entry)});
    return FList.back().entry.get();
}

THPArray* THangingProtocolClass::Find(const QString& key, int before) const {
    // before counts down at each entry with this key, so 1 passes over the first and finds the
    // second.
    const auto found = std::find_if(FList.cbegin(), FList.cend(),
                                    [&](const Item& item) { return item.key == key && before-- == 0; });
    return found == FList.cend() ? nullptr : found->entry.get();
}

QString THangingProtocolClass::GetDescrAt(int index, const THPArray*& entry) const {
    if (index < 0 || index >= Count()) return {};
    entry = FList[size_t(index)].entry.get();
    return FList[size_t(index)].key;
}

QString THangingProtocolClass::SubStringMatch(const QString& text) const {
    QString match = text;
    // Runs on after a hit, so the last in sorted order wins: with "T1" and "T1.FL", the text
    // "t1.flair" gives "T1.FL".
    for (const QString& part : m_subStrings)
        if (text.contains(part, Qt::CaseInsensitive)) match = part;
    return match;
}

QString THangingProtocolClass::StudyDescription() const {
    if (!FUseSubstrings || FStudyDescr.isEmpty()) return FStudyDescr;
    QStringList items = FStudyDescr.split(',');
    if (items.last().isEmpty()) items.removeLast();
    for (QString& item : items)
        for (const QString& part : m_subStrings)
            if (item.contains(part)) item = part;
    return JoinCommaText(items);
}

void THangingProtocolClass::SetSubStrings(QStringList texts) {
    // An empty text is contained in every description and would blank the keys that hold no other
    // substring.
    texts.removeAll(QString());
    std::sort(texts.begin(), texts.end(), comesBefore);
    // unique compares neighbours, so it needs the sorted list. Of "FLAIR" and "flair" the first
    // stays, as capitals have lower codes.
    texts.erase(std::unique(texts.begin(), texts.end(),
                            [](const QString& a, const QString& b) {
                                return a.compare(b, Qt::CaseInsensitive) == 0;
                            }),
                texts.end());
    m_subStrings = std::move(texts);
}

QString JoinCommaText(const QStringList& items) {
    QStringList quoted;
    for (QString item : items) {
        if (item.contains(' ') || item.contains(',') || item.contains('"'))
            item = '"' + item.replace('"', "\"\"") + '"';
        quoted.append(item);
    }
    return quoted.join(',');
}

QStringList SplitCommaText(const QString& text) {
    QStringList items{QString()};
    bool quoted = false;
    for (qsizetype i = 0; i < text.size(); ++i) {
        // A doubled quotation mark inside quotes stands for a single one; i++ skips the second.
        if (text[i] == '"' && quoted && text.mid(i + 1, 1) == "\"")
            items.last() += text[i++];
        else if (text[i] == '"')
            quoted = !quoted;
        else if (text[i] == ',' && !quoted)
            items.append(QString());
        else
            items.last() += text[i];
    }
    return items;
}
