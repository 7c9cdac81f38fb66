#pragma once

#include <QAbstractListModel>
#include <QListView>
#include <memory>
#include <optional>

#include "import/ImageFields.h"
#include "import/StagedFiles.h"
#include "picture/pixels/WindowChoice.h"

/// One staged file with all that the user has said and done about it.
struct TImportThumb {
    StagedFile staged;
    ImageValues values;
    std::optional<GreyWindow> window, firstWindow;  ///< present window and the first one; empty until shown
    QList<std::optional<GreyWindow>> steps;         ///< the window before each change
    bool hasMarkers = false;                        ///< the user has set markers; otherwise no side is stored
    QString problem;                                ///< why the file could not be stored
};
using ImportThumbPtr = std::shared_ptr<TImportThumb>;

/// The staged files in the order in which they are imported.
class StagingModel : public QAbstractListModel {
    Q_OBJECT
public:
    using QAbstractListModel::QAbstractListModel;

    const QList<ImportThumbPtr>& Items() const { return FImageList; }
    ImportThumbPtr Item(int row) const { return FImageList.value(row); }
    void Add(const ImportThumbPtr& item);
    /// Call when the row `dragged` was dropped on `receiver`. It takes the receiver's place in the order.
    void Drop(int dragged, int receiver);
    void Remove(const ImportThumbPtr& item);
    /// Removes many at once; afterwards none is selected.
    void Remove(const QList<ImportThumbPtr>& items);
    void Changed(const ImportThumbPtr& item);

    int rowCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    QList<ImportThumbPtr> FImageList;
};

/// The staged files' thumbnails. They can be dragged onto each other and onto the button that deletes them.
class StagingList : public QListView {
    Q_OBJECT
public:
    static constexpr char MimeType[] = "application/x-tessaro-staged";

    explicit StagingList(StagingModel* model, QWidget* parent = nullptr);

    QSize sizeHint() const override;

signals:
    void DeleteWanted(int row);

protected:
    void startDrag(Qt::DropActions) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    StagingModel* m_model;
};
