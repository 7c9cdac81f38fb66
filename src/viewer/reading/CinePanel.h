#pragma once

#include <QFrame>

class CommandTable;
class QLabel;
class QSlider;

/// The controls of a film, in a small panel above the views that can be moved and stays inside.
class CinePanel : public QFrame {
    Q_OBJECT
public:
    /// The buttons show the commands btnPlayCine, btnPause and BtnStopCine.
    CinePanel(const CommandTable& commands, QWidget* area);

    void ShowFrameRate(int rate, bool late);
    /// Moves the slider without sending SpeedChosen.
    void SetSpeed(int speed);

signals:
    void SpeedChosen(int speed);  ///< -50 to 50

protected:
    void showEvent(QShowEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QLabel* FrmTarget;
    QSlider* TrackBar1;
    QPoint m_grabbed;
    bool m_placed = false;
};
