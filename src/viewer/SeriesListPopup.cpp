/*
 * Fills one menu anew each time it is about to show, with the series of one study first and the
 * other studies below. A click on a series loads it into the active view. A click on a study notes
 * it in m_listed and opens the same menu again at the same place, where fill() uses the note up.
 */
#include "viewer/SeriesListPopup.h"

#include <QClipboard>
#include <QCursor>
#include <QGuiApplication>
#include <QMenu>
#include <QProxyStyle>

#include "ui/CommandTable.h"
#include "ui/SeriesMenu.h"
#include "ui/language/Texts.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/SeriesThumbnails.h"
#include "viewer/StudyModel.h"
#include "viewer/StudyTabs.h"
#include "viewer/ViewPool.h"

namespace {

constexpr int pictureSize = 47;

// Makes the icons of a menu large enough for pictures.
class PictureMenuStyle : public QProxyStyle {
public:
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        // Menus take the size of their icons from this metric; the others keep the values of the
        // base style.
        return metric == PM_SmallIconSize ? pictureSize : QProxyStyle::pixelMetric(metric, option, widget);
    }
};

}  // namespace

SeriesListPopup::SeriesListPopup(const ViewerParts& parts)
    : m_parts(parts), SeriesList(parts.commands.AddMenu("SeriesList", "Series", {}, true)) {
    auto* style = new PictureMenuStyle;
    // setStyle() does not take ownership, so the menu is made the parent and deletes the style
    // with itself.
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
    // Kept for choose(), which opens the list again where it stood and not where the mouse is by
    // then.
    FSeriesPopupPos = position;
    SeriesList->popup(position);
}

// Lists the series of another study, which becomes the active one only when a series is opened. The list
// opens a moment later, since the menu that was clicked is still closing.
void SeriesListPopup::choose(const QString& studyUid) {
    const auto list = [this, studyUid] {
        m_listed = studyUid;
        open(FSeriesPopupPos);
    };
    QMetaObject::invokeMethod(this, list, Qt::QueuedConnection);
}

void SeriesListPopup::fill() {
    SeriesList->clear();
    // The note is taken and emptied in one step, so the next ordinary opening lists the active
    // study again. The same study is listed if the chosen one was closed in the meantime.
    const int chosen = m_parts.studies.IndexOf(std::exchange(m_listed, {}));
    const int listed = chosen < 0 ? m_parts.studies.ActiveIndex() : chosen;
    // Disabled, as it is only the heading of the series below.
    SeriesList->addAction(AsCaption(m_parts.studies.Distinct(listed, GetStudyTabCaption)))->setEnabled(false);
    SeriesList->addSeparator();
    addSeries(listed);
    for (int index = 0; index < m_parts.studies.Count(); ++index) {
        if (index == listed) continue;
        SeriesList->addSeparator();
        // The index can be captured because the menu is built again before each showing.
        SeriesList->addAction(AsCaption(m_parts.studies.Distinct(index, GetStudyTabCaption)), this,
                              [this, index] { choose(m_parts.studies.StudyUid(index)); });
    }
}

// Adds the series of a study to the menu. Also copies their descriptions to the clipboard, for a report.
void SeriesListPopup::addSeries(int study) {
    QString texts;
    int number = 0;
    for (const SeriesPlace& place : m_parts.studies.Places(study)) {
        const QString id = m_parts.studies.ThumbId(place), text = m_parts.thumbnails.Caption(place);
        QAction* entry = CreateSeriesListMenuItem(
            SeriesList, text, {id, ++number, place.sequence}, [this, place](const TSeriesListMenuItem&) {
                // The active view is looked up at the click, not when the menu is filled.
                m_parts.placement.LoadSeriesIntoView(m_parts.views.ActiveView(), place);
            });
        const QImage picture = m_parts.thumbnails.Picture(place);
        // Without a picture the entry keeps its text alone.
        if (!picture.isNull())
            entry->setIcon(QPixmap::fromImage(
                picture.scaled(pictureSize, pictureSize, Qt::KeepAspectRatio, Qt::SmoothTransformation)));
        entry->setIconVisibleInMenu(true);
        texts += text + "\r\n";
    }
    // Replaces the clipboard at each filling, also when the list is of another study. Three series
    // give three lines, each ended by a carriage return and a line feed.
    QGuiApplication::clipboard()->setText(texts);
}
