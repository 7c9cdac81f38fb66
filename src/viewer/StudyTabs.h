#pragma once

#include "database/StudyInfo.h"
#include "ui/controls/TabControl.h"

class StudyModel;

/// "Lindqvist, Maren, 03/11/1968: MR (Lumbar spine) from 14/05/2025": what a tab says of its study.
QString GetStudyTabCaption(const TStudyInfo& study);

/// A tab for each open study. The tabs follow the study model; another study comes to the screen only by a
/// click with the left button, never by the wheel or a key.
class StudyTabs : public TCEOTabControl {
    Q_OBJECT
public:
    explicit StudyTabs(StudyModel& studies, QWidget* parent = nullptr);

    void UpdateStudyTabs();
    void Blink(const QString& studyUid) { FTabBlinker.StartBlinking(studyUid); }

signals:
    /// Also for the tab that is active already: its study is laid out anew.
    void StudyClicked(int index);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    /// However many there are, the active one says whose images these are.
    QSize minimumTabSizeHint(int index) const override;

private:
    StudyModel& m_studies;
    TTabBlinkHelper FTabBlinker;
};
