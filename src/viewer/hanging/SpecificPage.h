#pragma once

#include <QTimer>
#include <QWidget>
#include <functional>

#include "database/StudyInfo.h"
#include "viewer/hanging/ScreenMap.h"

class QLineEdit;
class SeriesFields;
class TThumbBar;

/// The page "Specific": a small map of the reader's screen, and beside it the settings of the chosen series.
class SpecificPage : public QWidget {
    Q_OBJECT
public:
    struct Pictures {
        QSize monitor;                                       ///< size of a monitor's area for views
        std::function<QImage(const QString& seriesUid)> of;  ///< picture of a series; null until it is made
    };
    /// Draft and study outlive the page.
    SpecificPage(ProtocolDraft& draft, const TStudyInfo& study, const Pictures& pictures,
                 const QString& modalities);

    /// Which studies open with the protocol, in a sentence.
    QString Reach() const { return m_reach; }
    /// Whether the user has changed something on this page.
    bool IsChanged() const { return m_isChanged; }
    /// Fill the fields "Protocol Name" and "Hanging Description", unless the user has typed into them.
    void SetName(const QString& name);
    void SetDescription(const QString& description);
    QString Name() const;
    QString Description() const;
    void Choose(int series);
    void Refresh();  ///< call when the draft has changed
    QWidget* FirstField() const;

signals:
    void TextChanged();  ///< the protocol's name or description was edited

private:
    ScreenMap::Series seriesOf(int index) const;
    void fillStrip();
    void fetchPictures();

    ProtocolDraft& m_draft;
    const TStudyInfo& m_study;
    const Pictures m_pictures;
    QString m_reach;
    bool m_isChanged = false;
    QLineEdit *edProtName, *edStudyDescr;
    ScreenMap* m_screen;
    TThumbBar* cbDescr;
    SeriesFields* m_fields;
    QTimer m_waiting;  ///< looks for new pictures
    int m_chosen = 0;
};
