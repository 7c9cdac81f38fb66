#include "viewer/SeriesListPopup.h"

#include <QClipboard>
#include <QCursor>
#include <QGuiApplication>
#include <QMenu>
#include <QProxyStyle>

#include "ui/CommandTable.h"
#include "ui/SeriesMenu.h"
#include "ui/ThumbBar.h"
#include "ui/language/Texts.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/StudyModel.h"
#include "viewer/StudyTabs.h"
#include "viewer/ViewPool.h"

namespace {

constexpr int pictureSize = 47;

// Menu entries with pictures instead of signs.
class PictureMenuStyle : public QProxyStyle {
public:
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        return metric == PM_SmallIconSize ? pictureSize : QProxyStyle::pixelMetric(metric, option, widget);
    }
};

}  // namespace

SeriesListPopup::SeriesListPopup(const ViewerParts& parts)
    : m_parts(parts), SeriesList(parts.commands.AddMenu("SeriesList", "Series", {}, true)) {
    auto* style = new PictureMenuStyle;
    style->setParent(SeriesList);
    SeriesList->setStyle(style);
    connect(SeriesList, &QMenu::aboutToShow, this, &SeriesListPopup::fill);
    connect(&parts.thumbnails, &SeriesThumbnails::MenuWanted, this,
            [this](const QPoint& position) { open(position); });
    parts.commands.Add({.names = {"SeriesPopupList1"},
                        .caption = "Series Popup List",
                        .run = [this] { open(QCursor::pos()); },
                        .enabled = [this] { return m_parts.studies.Count() > 0; }});
}

void SeriesListPopup::open(const QPoint& position) {
    FSeriesPopupPos = position;
    SeriesList->popup(position);
}

// What stands in the views stays: the reader chooses what comes beside it.
void SeriesListPopup::choose(int study) {
    const QString studyUid = m_parts.studies.StudyUid(study);
    if (studyUid != m_parts.placement.MainStudy() && studyUid != m_parts.placement.SecondStudy())
        m_parts.placement.OpenSecondStudy(studyUid);
    m_parts.studies.SetActiveIndex(study);
    // Later: the menu that was clicked is still closing.
    QMetaObject::invokeMethod(
        this, [this] { open(FSeriesPopupPos); }, Qt::QueuedConnection);
}

void SeriesListPopup::fill() {
    SeriesList->clear();
    const int active = m_parts.studies.ActiveIndex();
    SeriesList->addAction(AsCaption(GetStudyTabCaption(m_parts.studies.Study(active))))->setEnabled(false);
    SeriesList->addSeparator();
    addSeries(active);
    for (int index = 0; index < m_parts.studies.Count(); ++index) {
        if (index == active) continue;
        SeriesList->addSeparator();
        SeriesList->addAction(AsCaption(GetStudyTabCaption(m_parts.studies.Study(index))), this,
                              [this, index] { choose(index); });
    }
}

// The descriptions also go to the clipboard, for a report.
void SeriesListPopup::addSeries(int study) {
    const TThumbBar& bar = m_parts.thumbnails.GetThumbBarOfStudy(m_parts.studies.StudyUid(study));
    QString texts;
    int number = 0;
    for (const SeriesPlace& place : m_parts.studies.Places(study)) {
        const QString id = m_parts.studies.ThumbId(place), text = bar.GetThumbDescription(id);
        QAction* entry = CreateSeriesListMenuItem(
            SeriesList, text, {id, ++number, place.sequence}, [this, place](const TSeriesListMenuItem&) {
                m_parts.placement.LoadSeriesIntoView(m_parts.views.ActiveView(), place);
            });
        const QImage picture = m_parts.thumbnails.Picture(place);
        if (!picture.isNull())
            entry->setIcon(QPixmap::fromImage(
                picture.scaled(pictureSize, pictureSize, Qt::KeepAspectRatio, Qt::SmoothTransformation)));
        entry->setIconVisibleInMenu(true);
        texts += text + "\r\n";
    }
    QGuiApplication::clipboard()->setText(texts);
}
