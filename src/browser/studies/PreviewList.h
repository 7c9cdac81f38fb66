#pragma once

#include <QAbstractListModel>
#include <QImage>
#include <QList>
#include <QListView>

/// One entry of the preview panel: a picture with its caption, or the heading of a group.
struct PreviewItem {
    enum Kind { Heading, Picture, State, Pdf, Report };

    Kind kind = Picture;
    QString caption;
    QString key;  ///< the picture's frame key
};

/// Thumbnails that are made beside the UI thread, visible ones first. Those of a study that the user has left
/// are not made.
class PreviewModel : public QAbstractListModel {
    Q_OBJECT
public:
    explicit PreviewModel(QObject* parent = nullptr) : QAbstractListModel(parent) {}
    ~PreviewModel() override;

    /// With `keep` new thumbnails are stored for the next time: see Thumbnail. Otherwise they are only shown.
    void SetItems(const QList<PreviewItem>& items, bool keep);

    int rowCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    struct Entry {
        PreviewItem item;
        QPixmap picture;
        bool asked = false;
    };
    void Ask(int row) const;
    void Take(int generation, int row, const QImage& picture);
    QPixmap FixedPicture(PreviewItem::Kind kind) const;

    mutable QList<Entry> m_entries;
    int m_generation = 0;
    bool m_keep = false;
};

/// lvPreviews: groups with a heading as wide as the list, below it the pictures in rows.
class PreviewList : public QListView {
    Q_OBJECT
public:
    explicit PreviewList(PreviewModel* model, QWidget* parent = nullptr);
};
