#pragma once

#include "picture/StudyCaption.h"
#include "ui/controls/TabControl.h"

class StudyModel;

/// A tab for each open study. The tabs follow the study model; another study comes to the screen only by a
/// click with the left button, never by the wheel or a key.
class StudyTabs : public TCEOTabControl {
    Q_OBJECT
public:
    explicit StudyTabs(StudyModel& studies, QWidget* parent = nullptr);

    void UpdateStudyTabs();
    void Blink(const QString& studyUid) { FTabBlinker.StartBlinking(studyUid); }

signals:
    /// Also sent for the tab that is active already.
    void StudyClicked(int index);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    /// Gives the active tab room for the patient's name, however many tabs there are.
    QSize tabSizeHint(int index) const override;
    QSize minimumTabSizeHint(int index) const override;

private:
    StudyModel& m_studies;
    TTabBlinkHelper FTabBlinker;
};
