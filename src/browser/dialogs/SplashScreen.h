#pragma once

#include <QPixmap>

#include "ui/NyForm.h"

class QProgressBar;

/// The product's picture while the program starts, on the monitor where the study browser will open. Not
/// modal.
class TSplashScreen : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TSplashScreen(const QString& caption);

    void SetProgressMax(int maximum);
    void UpdateProgress();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QPixmap m_logo;
    QProgressBar* m_gaProgress;
};
