#pragma once

#include <QObject>
#include <functional>
#include <map>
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

    /// The protocol file for the main study; empty when there is none.
    QString FileOfStudy() const;
    /// Where that file is or would be; empty when the study can have none.
    QString PathForStudy() const;
    /// The main study with its series, as protocols are matched with it.
    TStudyInfo StudyToMatch() const;
    /// What the screen shows now, as a protocol for the series of the main study.
    HangingProtocol FromScreen(const TStudyInfo& study) const;
    /// True when the file's protocol for this kind of study, or its general one, now rules the screen; false
    /// for studies of split series, which are laid out automatically.
    bool ApplyHangingProtocol(const QString& fileName, int protocolIndex);
    /// Whether the study has a protocol of its own, which places its series.
    bool PlacesSeries() const { return !m_model.FStudyDescr.isEmpty() && m_model.Count() > 0; }
    /// No protocol rules any more.
    void Forget();
    /// The main study leaves the screen for another tab: its protocol goes with it, and holds again when the
    /// study is the main one again. BringBack places no series.
    void Keep();
    void BringBack();

    const THangingProtocolClass& Model() const { return m_model; }
    /// Stored presentation states have set the scope; a protocol leaves it alone.
    bool FSkipScopeChange = false;

signals:
    /// The reader wants another alternative.
    void AlternativeChosen(int protocolIndex);
    /// The protocol couples the views.
    void SyncWanted();

private:
    /// HangingBtn with the alternatives, and the steps between them.
    void addCommands();
    HangingDefaults defaults() const;
    void applySpecific(const HangingProtocolFile& file, const QString& section, int protocolIndex);
    void applyGeneral(const HangingProtocolFile& file, int protocolIndex);
    void applyCommon(const HangingProtocol& protocol);
    void takeFrom(TdView* view, THPArray& entry) const;
    void placeSeries();
    void hang(TdView* view, const SeriesPlace& place, const THPArray& entry);
    void whenShown(TdView* view, std::function<void()> action);
    void loadToolBar(const QString& protocol);
    void choose(int protocolIndex);
    void fillPopup();

    struct Ruling {
        THangingProtocolClass model;
        QStringList alternatives;
        int current;
        ViewChoice choice;
        bool autoContrast;
    };
    int mainIndex() const;

    const ViewerParts m_parts;
    std::map<QString, Ruling> m_left;  ///< by study
    THangingProtocolClass m_model;
    QStringList m_alternatives;
    int m_current = 0;
    std::optional<bool> m_readersAutoContrast;  ///< what holds again for studies without protocol
    QMenu* HPPopup = nullptr;
    bool m_hasToolBar = false;  ///< the tool panel shows that of a protocol
};
