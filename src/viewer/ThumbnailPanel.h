#pragma once

#include "ui/controls/FoldPanel.h"

class QAction;
class QLabel;
class QToolButton;
class SeriesPlacement;
class StudyModel;
class TNyMaterialSpeedButton;
class TThumbBar;

/// The strip below the views: thumbnails of the main study, those of a second study beside them, arrows to
/// the neighbouring tabs, and the buttons that add and close the second study. When several studies are open,
/// each bar names its patient and date.
class ThumbnailPanel : public TFoldPanel {
    Q_OBJECT
public:
    explicit ThumbnailPanel(StudyModel& studies, QWidget* parent = nullptr);

    /// Call once, before the panel is shown. Its buttons change the second study of `placement`.
    void SetPlacement(SeriesPlacement& placement);
    /// Sets the command of the button above the arrows: previous studies.
    void SetQueryCommand(QAction* command);

    TThumbBar* SeriesScrollBox;
    TThumbBar* SeriesScrollBox2;

signals:
    /// The reader wants the study of another tab.
    void StudyWanted(int index);

private:
    TNyMaterialSpeedButton* addButton(const char* name, const char* icon, const QString& hint,
                                      void (ThumbnailPanel::*click)());
    void updateButtons();
    void updateNames();
    void add();
    void close();
    void next();
    void previous();

    StudyModel& m_studies;
    SeriesPlacement* m_placement = nullptr;
    QLabel *m_mainName, *m_secondName;
    QToolButton* sbQuery;
    TNyMaterialSpeedButton *sbPrevStudy, *sbNextStudy, *sbAdd, *sbClose;
};
