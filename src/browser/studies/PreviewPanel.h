#pragma once

#include "browser/studies/PreviewList.h"
#include "browser/studies/StudyColumns.h"
#include "ui/controls/FoldPanel.h"

class StudyTable;
class StudyTableModel;
class SeriesSource;
struct TSeriesInfo;
struct TStudyInfo;

/// fpPreviews: thumbnails of the focused study, of its opened series or of one image.
class PreviewPanel : public TFoldPanel {
    Q_OBJECT
public:
    PreviewPanel(StudyTable* table, StudyTableModel* list, QWidget* parent = nullptr);
    ~PreviewPanel() override;

    /// Fills the panel for the focused row. Does nothing while the panel is folded and on the page Network.
    void Refresh(BrowserPage page);
    void Clear();

private:
    QModelIndex RowToShow() const;
    QList<PreviewItem> ItemsOf(const QModelIndex& row);
    bool IsChosenFrom(const QModelIndex& study) const;
    QList<PreviewItem> StudyItems(const TStudyInfo& study);
    QList<PreviewItem> SeriesItems(const QModelIndex& studyRow);
    QList<PreviewItem> ImageItems(const QModelIndex& row);
    QStringList FilesOf(const TSeriesInfo& series);
    PreviewItem::Kind KindOf(const TSeriesInfo& series) const;
    QString Representative(const QStringList& files) const;
    void OpenSource(const TStudyInfo& study);

    StudyTable* m_table;
    StudyTableModel* m_list;
    PreviewModel* m_model;
    PreviewList* m_pictures;
    BrowserPage m_page = BrowserPage::Database;
    std::unique_ptr<SeriesSource> m_source;
};
