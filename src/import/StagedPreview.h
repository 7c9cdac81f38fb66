#pragma once

#include <QThreadPool>
#include <QWidget>

#include "import/StagedPicture.h"
#include "import/StagingList.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/states/PrivatePRContainer.h"

class TChip;
class TdView;
class TNyCustomForm;
class TNyToolPanel;
class TOverlayDialogForm;

/// Shows one staged picture, large, and edits it. Each change is written into the staged file at once, one
/// after the other, in a worker. The commands are in the window's table.
class StagedPreview : public QWidget {
    Q_OBJECT
public:
    StagedPreview(StagingModel* model, TNyCustomForm* window);
    ~StagedPreview() override;

    void Show(const ImportThumbPtr& item);  ///< with null it shows nothing
    const ImportThumbPtr& Shown() const { return m_item; }
    /// Whether changes are under way, for which an import has to wait.
    bool IsEditing() const { return m_editing > 0; }
    void Reset();  ///< forgets all pictures and what was set for them
    /// The bar with the tools; the caller places it.
    TNyToolPanel* MakeToolPanel();

    TdView* PreviewImage;
    TChip *HBox, *FBox, *LBox, *RBox;  ///< markers for the sides of the body: above, below, right, left

signals:
    void EditingEnded();

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    using Work = std::function<bool(const QString& file)>;
    using Then = std::function<void(TImportThumb& item)>;

    void AddCommands();
    void AddEdit(const char* name, const char* caption, const char* shortCaption, const char* icon,
                 const Work& work);
    bool CanEdit() const;
    void SetMode(int mode);
    void ViewPressed(QMouseEvent* event);
    void ViewReleased();
    void TakeWindow();
    void AddText(QMouseEvent* event);
    /// Makes a change that can be taken back.
    void Edit(const Work& work);
    void Run(const Work& work, const Then& then);
    void Reload();
    void SetMarker(TChip* chosen);
    void ShowMarkers();

    StagingModel* m_model;
    TNyCustomForm* m_window;
    ImportThumbPtr m_item;
    int FMode = 1;  ///< what the mouse does: 4 text, 1 window, 12 shutter
    /// The window when the mouse was pressed; empty while no button is down.
    std::optional<GreyWindow> m_before;
    int m_editing = 0;
    QThreadPool m_pool;  ///< has one thread, so that changes keep their order
    TprivatePRContainer m_windows;
    TdcmCacheList m_cache;
    TOverlayDialogForm* FAnnotationDialog = nullptr;
};
