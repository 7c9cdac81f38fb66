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
        QSize monitor;                                       ///< size of the area for its views
        std::function<QImage(const QString& seriesUid)> of;  ///< null until it is made
    };
    /// Draft and study outlive the page.
    SpecificPage(ProtocolDraft& draft, const TStudyInfo& study, const Pictures& pictures,
                 const QString& modalities);

    void SetName(const QString& name);
    QString Name() const;
    void SetDescription(const QString& description);  ///< what the study counts as
    QString Description() const;
    void Choose(int series);
    void Refresh();  ///< the draft has changed
    QWidget* FirstField() const;

signals:
    void TextChanged();  ///< name or description

private:
    ScreenMap::Series seriesOf(int index) const;
    void fillStrip();
    void fetchPictures();

    ProtocolDraft& m_draft;
    const TStudyInfo& m_study;
    const Pictures m_pictures;
    QLineEdit *edProtName, *edStudyDescr;
    ScreenMap* m_screen;
    TThumbBar* cbDescr;
    SeriesFields* m_fields;
    QTimer m_waiting;  ///< looks for new pictures
    int m_chosen = 0;
};
