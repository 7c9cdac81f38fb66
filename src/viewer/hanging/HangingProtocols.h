#pragma once

#include <QObject>
#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "viewer/StudyModel.h"
#include "viewer/ViewerParts.h"
#include "viewer/display/ViewCommands.h"
#include "viewer/hanging/HangingProtocolFile.h"

class QMenu;
class TdView;

/// Hangs the main study (SeriesPlacement) as the protocol file of its modalities says: grid, tool, tool
/// panel, texts, scope, and each series in its view. All of it holds for this study alone, and nothing of it
/// becomes the reader's own setting. What is recorded for a series (a stored state, or the reader's work)
/// goes before its protocol.
class HangingProtocols : public QObject {
    Q_OBJECT
public:
    explicit HangingProtocols(const ViewerParts& parts);

    /// The file into which the main study's protocols are saved; empty when there is none yet.
    QString FileOfStudy() const;
    /// Where that file is or would be; empty when the study can have none.
    QString PathForStudy() const;
    /// The file with older protocols for such a study; empty when there is none.
    QString OlderFileOfStudy() const;
    /// The main study for matching with protocols, with its series and those that a retrieve has announced.
    /// Without series when some are split: such studies are laid out automatically.
    TStudyInfo StudyToMatch() const;
    /// False while images of the study are missing and nobody knows their series.
    bool KnowsAllSeries() const;
    /// What the screen shows now, as a protocol for the series of the main study.
    HangingProtocol FromScreen(const TStudyInfo& study) const;
    /// Hangs the main study. True when a protocol for this kind of study, or the general one, now rules the
    /// screen; false without one, and for studies of split series, which are laid out automatically. Without
    /// an index the first alternative that fits the monitors, else the first one.
    bool ApplyHangingProtocol(std::optional<int> protocolIndex = {});
    /// Whether there is a protocol for just the series that the main study has now, and another one or none
    /// rules.
    bool HasBetterOne() const;
    /// The protocol that places the series on the screen.
    std::optional<StoredProtocol> Current() const;
    /// Whether the protocol was made on two monitors and is shown on one.
    bool IsOnOneMonitor() const { return m_isOnOneMonitor; }
    /// Whether the study has a protocol of its own, which places its series.
    bool PlacesSeries() const { return !m_model.FStudyDescr.isEmpty() && m_model.Count() > 0; }
    /// Ends the rule of the protocol and takes back what it has changed for all views.
    void Forget();
    /// Call Keep before the main study leaves the screen for another tab, and BringBack when it is the main
    /// one again: its protocol rules again then. BringBack places no series.
    void Keep();
    void BringBack();

    const THangingProtocolClass& Model() const { return m_model; }
    /// Stored presentation states have set the scope, so that a protocol leaves it alone.
    bool FSkipScopeChange = false;

signals:
    /// The reader wants another alternative.
    void AlternativeChosen(int protocolIndex);
    /// The protocol couples the views.
    void SyncWanted();

private:
    /// The menu of the alternatives, and the steps between them.
    void addCommands();
    HangingDefaults defaults() const;
    /// Where the protocol for a study is stored; without a section the general one.
    struct Source {
        QString path, section;
        bool operator==(const Source&) const = default;
    };
    std::optional<Source> find(THangingProtocolClass& model) const;
    QString pathOf(const QString& key) const;
    TStudyInfo allSeries() const;
    int fittingAlternative(const HangingProtocolFile& file, const QString& section) const;
    void applySpecific(const HangingProtocolFile& file, const QString& section);
    void applyGeneral(const HangingProtocolFile& file);
    void applyCommon(const HangingProtocol& protocol);
    void takeFrom(TdView* view, THPArray& entry) const;
    int windowTypeOf(const QString& seriesUid) const;
    void placeSeries();
    bool hang(TdView* view, const SeriesPlace& place, const THPArray& entry);
    void hangArrived();
    void whenShown(TdView* view, std::function<void()> action);
    void showTools(const HangingProtocolFile& file, const QStringList& own);
    void loadToolBar(const QString& protocol);
    void choose(int protocolIndex);
    void fillPopup();

    struct Ruling {
        THangingProtocolClass model;
        std::optional<Source> source;
        QStringList alternatives;
        int current;
        ViewChoice choice;
        bool autoContrast, isOnOneMonitor;
        QStringList tools;
    };
    struct Awaited {  ///< a series that has no image yet
        TdView* view;
        SeriesPlace place;
        THPArray hanging;
    };
    int mainIndex() const;

    const ViewerParts m_parts;
    std::map<QString, Ruling> m_left;  ///< by study
    THangingProtocolClass m_model;
    std::optional<Source> m_source;  ///< of the protocol that rules
    QStringList m_alternatives;
    int m_current = 0;
    bool m_isOnOneMonitor = false;
    QList<Awaited> m_awaited;
    std::unique_ptr<QObject> m_waits = std::make_unique<QObject>();  ///< owns the connections of whenShown
    QStringList m_tools;                                             ///< of the alternative that rules
    std::optional<bool> m_readersAutoContrast;  ///< what holds again for studies without protocol
    QMenu* HPPopup = nullptr;
    bool m_hasToolBar = false;  ///< the tool panel shows that of a protocol
};
