/*
 * Chooses what the preview list shows for the focused row of the study table and turns it into
 * preview items. Refresh finds the row, opens a series source for its study, builds the items and
 * passes them to the model, which makes the thumbnails later. The source lives only while the
 * items are built, since KindOf and FilesOf read it and the items keep plain text keys. Depending
 * on the level of the row and on what is ticked or expanded, the result is one row of series, the
 * ticked series with headings of their own, or a single image.
 */
#include "browser/studies/PreviewPanel.h"

#include <QVBoxLayout>

#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "database/SeriesSource.h"
#include "dicom/PersonNames.h"
#include "ui/Lists.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

QString text(const char* key, const char* english, const QStringList& values) {
    return FillPlaceholders(TNyLocalize::Localize(key, english), values);
}

QString seriesCaption(const TSeriesInfo& series) {
    if (!series.SerDesc.isEmpty()) return series.SerDesc;
    // The number goes through toInt, so "007" is shown as 7, and text that is not a number as 0.
    return text("PreviewSeries", "Series %s", {QString::number(series.SeriesNumber.toInt())});
}

}  // namespace

// The list is made without a parent and gets one when the layout of the contents widget takes it
// in.
PreviewPanel::PreviewPanel(StudyTable* table, StudyTableModel* list, QWidget* parent)
    : TFoldPanel(TFoldOrientation::foVertical, parent),
      m_table(table),
      m_list(list),
      m_model(new PreviewModel(this)),
      m_pictures(new PreviewList(m_model)) {
    setObjectName("fpPreviews");
    auto* content = new QVBoxLayout(ContentsWidget());
    content->setContentsMargins(4, 2, 0, 0);
    content->addWidget(m_pictures);
}

// Defined here because the header only declares SeriesSource, and the unique_ptr needs the
// complete type to delete it.
PreviewPanel::~PreviewPanel() = default;

void PreviewPanel::Clear() {
    m_model->SetItems({}, false);
}

void PreviewPanel::Refresh(BrowserPage page) {
    m_page = page;
    // The page is kept even when nothing is shown. A panel that is unfolded later needs another
    // Refresh to be filled.
    if (isCollapsed() || !isVisible()) return;
    if (page == BrowserPage::Network) {  // the thumbnails belong to the list of another page
        SetEmptyText(m_pictures, {});
        return Clear();
    }
    SetEmptyText(m_pictures, text("PreviewHint", "Tick a study to see its series", {}));
    const QModelIndex row = RowToShow();
    QList<PreviewItem> items;
    try {
        // If this throws, the items stay empty and the panel shows its hint instead of the
        // previous study's pictures.
        if (row.isValid()) items = ItemsOf(row);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Preview", e);
    }
    // Comes after the try block, so the source is also released when building the items failed.
    m_source.reset();
    m_model->SetItems(items, page == BrowserPage::Database);
}

// The focused row, when it is ticked; else the first ticked series of its study, else the ticked study.
QModelIndex PreviewPanel::RowToShow() const {
    const QModelIndex row = m_table->currentIndex().siblingAtColumn(colModality);
    if (!row.isValid() || m_list->IsHeading(row)) return {};
    const auto isTicked = [](const QModelIndex& index) {
        // A partly ticked row counts as ticked here, unlike in IsChosenFrom.
        return index.data(Qt::CheckStateRole).toInt() != Qt::Unchecked;
    };
    const auto level = m_list->LevelOf(row);
    // An image row is shown whether it is ticked or not.
    if (level == StudyTableModel::ImageLevel || isTicked(row)) return row;
    if (level == StudyTableModel::StudyLevel) return {};
    const QModelIndex study = row.parent();
    // Series begin at row 1 below their study: the series with index i of the record is in row i +
    // 1.
    for (int below = 1; below < m_list->rowCount(study); ++below)
        if (const QModelIndex series = m_list->index(below, 0, study); isTicked(series)) return series;
    return isTicked(study) ? study : QModelIndex();
}

QList<PreviewItem> PreviewPanel::ItemsOf(const QModelIndex& row) {
    // Must come first, because the item builders ask the source for kinds and files.
    OpenSource(*m_list->PlaceOf(row).study);
    switch (m_list->LevelOf(row)) {
        case StudyTableModel::StudyLevel:
            return IsChosenFrom(row) ? SeriesItems(row) : StudyItems(*m_list->PlaceOf(row).study);
        case StudyTableModel::SeriesLevel:
            // A series row leads to all ticked series of its study, not just to the focused one.
            return SeriesItems(row.parent());
        default:
            return ImageItems(row);
    }
}

// Whether only some series of an open study are ticked, or one is opened to see its images. Otherwise all
// series are shown in one row.
bool PreviewPanel::IsChosenFrom(const QModelIndex& study) const {
    if (!m_table->isExpanded(study)) return false;
    for (int below = 1; below < m_list->rowCount(study); ++below) {
        const QModelIndex series = m_list->index(below, 0, study);
        // A partly ticked series also makes the choice count, since anything but Checked does.
        if (m_table->isExpanded(series) || series.data(Qt::CheckStateRole).toInt() != Qt::Checked)
            return true;
    }
    return false;
}

// Opens all series, whatever is ticked. The panel itself chooses which it shows.
void PreviewPanel::OpenSource(const TStudyInfo& study) {
    // The ticks are set in a copy, so those in the study list stay as the user left them.
    TStudyInfo whole = study;
    whole.Checked = TriStateCheck::Checked;
    whole.CheckSeriesLevel();
    m_source = m_page == BrowserPage::Database ? FromDatabase(whole) : FromRecord(whole);
}

PreviewItem::Kind PreviewPanel::KindOf(const TSeriesInfo& series) const {
    // Presentation states are recognised from the record alone, before the source is searched.
    if (series.SerModality == "PR" || series.SerDesc == "Orv Presentation State") return PreviewItem::State;
    for (const SeriesDescription& known : m_source->Series()) {
        // A match that is neither PDF nor report does not end the search, so a later description
        // with the same UID can still decide.
        if (known.uid != series.SerInstUID) continue;
        if (known.pdf) return PreviewItem::Pdf;
        if (known.report) return PreviewItem::Report;
    }
    return PreviewItem::Picture;
}

QStringList PreviewPanel::FilesOf(const TSeriesInfo& series) {
    QStringList keys;
    for (const SeriesEntry& entry : m_source->Files(series.SerInstUID, -1, stInstanceNo)->entries)
        keys << entry.key;
    return keys;
}

QString PreviewPanel::Representative(const QStringList& files) const {
    // With no files, value(0) gives an empty key instead of reading outside the list.
    if (files.size() <= 2 || TConfig::GetInstance()->GetInfo()->GetCustomSettings()->FirstImageAsPreview)
        return files.value(0);
    // Takes the middle file. The pages differ for even counts: of 10 files the database page takes
    // index 5, the others index 4. Of 9 files both take index 4.
    return files[m_page == BrowserPage::Database ? files.size() / 2 : (files.size() - 1) / 2];
}

QList<PreviewItem> PreviewPanel::StudyItems(const TStudyInfo& study) {
    QStringList title{ShownName(study.PatientName), study.StudyDate, ShownText(study.StudyDescription)};
    // Empty parts are removed before joining, so a study without a date leaves no double separator
    // in its title.
    title.removeAll({});
    QList<PreviewItem> items{{PreviewItem::Heading,
                              text("PreviewStudy", "Series thumbnails of study: %s", {title.join("/ ")}),
                              {}}};
    // A record that carries no series yet gets them from the archive.
    const QList<TSeriesInfo> all =
        study.Series.isEmpty() ? Archive::Instance().SeriesOf(study.StudyInstanceUID) : study.Series;
    for (const TSeriesInfo& series : all) {
        const PreviewItem::Kind kind = KindOf(series);
        // Other kinds get an empty key, as the model shows a fixed icon for them and never parses
        // it.
        const QString key = kind == PreviewItem::Picture ? Representative(FilesOf(series)) : QString();
        items.append({kind, seriesCaption(series), key});
    }
    return items;
}

QList<PreviewItem> PreviewPanel::SeriesItems(const QModelIndex& studyRow) {
    QList<PreviewItem> items;
    const TStudyInfo& study = *m_list->PlaceOf(studyRow).study;
    for (int i = 0; i < study.Series.size(); ++i) {
        const TSeriesInfo& series = study.Series[i];
        if (!series.Checked) continue;
        // This number is the position in the study, not the series number that seriesCaption
        // shows. The second series is "Series 2" whatever its own number is.
        const QString number = QString::number(i + 1);
        const PreviewItem::Kind kind = KindOf(series);
        // Expanding matters only for series of pictures. Other kinds stay one icon, however many
        // files they have.
        const bool opened =
            kind == PreviewItem::Picture && m_table->isExpanded(m_list->index(i + 1, 0, studyRow));
        const QString caption =
            series.SerDesc.isEmpty() ? text("PreviewSeries", "Series %s", {number}) : series.SerDesc;
        items.append({PreviewItem::Heading,
                      opened ? text("PreviewImages", "Image thumbnails of series: %s", {caption})
                             : text("PreviewSeries", "Series %s", {number}),
                      {}});
        if (!opened) {
            const QString key = kind == PreviewItem::Picture ? Representative(FilesOf(series)) : QString();
            items.append({kind, caption, key});
            continue;
        }
        const QStringList files = FilesOf(series);
        for (int j = 0; j < files.size(); ++j)
            items.append({kind,
                          files.size() > 1 ? text("PreviewImg", "Img %s", {QString::number(j + 1)}) : caption,
                          files[j]});
    }
    return items;
}

QList<PreviewItem> PreviewPanel::ImageItems(const QModelIndex& row) {
    // The row must be an image row, because both indexes of its place are used without a check.
    const auto place = m_list->PlaceOf(row);
    const TSeriesInfo& series = place.study->Series[place.series];
    const TImageInfo& image = series.Images[place.image];
    const QString name = series.SerDesc.isEmpty() ? QString::number(place.series + 1) : series.SerDesc;
    const PreviewItem::Kind kind = KindOf(series);
    return {{PreviewItem::Heading, text("PreviewImage", "Image thumbnail of series: %s", {name}), {}},
            {kind, text("PreviewOneImage", "Image %s", {image.ImageNumber}), image.ImgFilename}};
}
