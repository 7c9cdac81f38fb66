#pragma once

#include <QFrame>

/// Covers the study table while files are dragged over the window, and says that they can be dropped
/// anywhere.
class DropOverlay : public QFrame {
    Q_OBJECT
public:
    explicit DropOverlay(QWidget* area);

    void ShowOver();

private:
    QWidget* m_area;
};
