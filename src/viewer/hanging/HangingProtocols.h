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
/// panel, texts, scope, and each series in its view. This holds only for the study, and never changes the
/// reader's own settings. Values recorded for a series (a stored state, or the reader's work) have priority
/// over its protocol.
class HangingProtocols : public QObject {
    Q_OBJECT
public:
    explicit HangingProtocols(const ViewerParts& parts);

    /// The path of the file into which the main study's protocols are saved, whether it exists or not; empty
    /// when the study can have none.
    QString PathForStudy() const;
    /// The file with older protocols for studies like the main one; empty when there is none.
    QString OlderFileOfStudy() const;
    /// The main study for matching with protocols, with its series and those that a retrieve has announced.
    /// It has no series when one of them is split, since such studies are laid out automatically.
    TStudyInfo StudyToMatch() const;
    /// False while images of the study are missing and nobody knows their series.
    bool KnowsAllSeries() const;
    /// The present screen as a protocol for the series of the main study.
    HangingProtocol FromScreen(const TStudyInfo& study) const;
    /// Hangs the main study by the protocol for its kind, or by the general one. False when there is none,
    /// and for studies with split series, which are laid out automatically. Without an index uses the first
    /// alternative that fits the monitors, else the first one. With an index never uses the general one.
    bool ApplyHangingProtocol(std::optional<int> protocolIndex = {});
    /// Whether there is a protocol for exactly the present series of the main study, and it is not in use.
    bool HasBetterOne() const;
    /// The protocol that places the series on the screen.
    std::optional<StoredProtocol> Current() const;
    /// Whether the protocol was made on two monitors and is shown on one.
    bool IsOnOneMonitor() const { return m_isOnOneMonitor; }
    /// Whether the study has a protocol of its own, which places its series.
    bool PlacesSeries() const { return !m_model.FStudyDescr.isEmpty() && m_model.Count() > 0; }
    /// Ends the use of the protocol, and undoes its changes to all views.
    void Forget();
    /// Call Keep before the main study leaves the screen for another tab, and BringBack when it is the main
    /// one again, to use its protocol again. BringBack places no series.
    void Keep();
    void BringBack();

    /// Stored presentation states have set the scope, so that a protocol leaves it alone.
    bool FSkipScopeChange = false;

signals:
    /// The reader has chosen another alternative.
    void AlternativeChosen(int protocolIndex);
    /// The protocol wants this mode of the side bar.
    void ModeWanted(int mode);

private:
    /// Adds the menu of the alternatives, and the commands that step through them.
    void addCommands();
    HangingDefaults defaults() const;
    /// Where the protocol for a study is stored. An empty section means the general protocol.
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
    std::map<QString, Ruling> m_left;  ///< protocols of studies whose tab was left
    THangingProtocolClass m_model;
    std::optional<Source> m_source;  ///< where the protocol in use is stored
    QStringList m_alternatives;
    int m_current = 0;
    bool m_isOnOneMonitor = false;
    QList<Awaited> m_awaited;
    std::unique_ptr<QObject> m_waits = std::make_unique<QObject>();  ///< owns the connections of whenShown
    QStringList m_tools;                                             ///< tools of the alternative in use
    /// The reader's choice of auto contrast, while a protocol replaces it.
    std::optional<bool> m_readersAutoContrast;
    QMenu* HPPopup = nullptr;
};
