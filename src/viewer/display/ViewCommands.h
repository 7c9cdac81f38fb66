#pragma once

#include <QObject>

class CommandTable;
class SeriesPlacement;
class StudyModel;
class TdView;
class ViewPool;
struct ReadingData;

/// Settings that all views of a study share.
struct ViewChoice {
    bool texts = true, bitmapOverlay = true, voiLut = true;
    int scope = 0;  ///< 0: changes hold for the series, 1: for the image alone
};

/// Commands for views: texts, overlays and shutters above the picture, windows from the file, tiles, the
/// scope of changes, and resets.
class ViewCommands : public QObject {
    Q_OBJECT
public:
    ViewCommands(CommandTable& commands, ViewPool& views, StudyModel& studies, SeriesPlacement& placement,
                 ReadingData& data);

    /// Set the reader's choice for all studies, also for the one that has a rule (see Rule).
    void SetTexts(bool show);
    void SetBitmapOverlay(bool show);
    void SetVoiLut(bool use);
    void SetScope(int scope);
    ViewChoice Own() const;

    /// Sets the rule for one study, from a protocol or stored states. The reader's own choice is kept and
    /// holds for all other studies.
    void Rule(const QString& studyUid, const ViewChoice& choice);
    void EndRule() { Rule({}, {}); }
    ViewChoice ChoiceFor(const QString& studyUid) const;

signals:
    void ScopeChanged(int scope);  ///< the new scope of the active study

private:
    void addSwitches(CommandTable& commands);
    void addTiles(CommandTable& commands);
    void addScope(CommandTable& commands);
    void addResets(CommandTable& commands);

    ViewChoice shown() const;  ///< the settings that hold for the active study
    void apply();
    void applyTo(TdView* view, const QString& studyUid);
    void tile(int columns, int rows);
    void setAutoContrast(bool on);
    void clearPresentationState(TdView& view);
    void resetView();

    ViewPool& m_views;
    StudyModel& m_studies;
    SeriesPlacement& m_placement;
    ReadingData& m_data;
    bool m_texts = true;
    int m_scope = 0;
    QString m_ruledStudy;
    ViewChoice m_rule;
};
