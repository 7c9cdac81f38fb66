#pragma once

#include <QFrame>

/// Lies over the study table while files are dragged over the window: they can be dropped anywhere.
class DropOverlay : public QFrame {
    Q_OBJECT
public:
    explicit DropOverlay(QWidget* area);

    void ShowOver();

private:
    QWidget* m_area;
};
