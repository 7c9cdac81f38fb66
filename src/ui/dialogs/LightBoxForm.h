#pragma once

#include "ui/NyForm.h"

class QLabel;

/// A window without frame that shows one picture large. Escape or a right click closes it, a left click gives
/// it a frame and takes it away again. "Press ESC to close" fades out after a few seconds.
class TLightBoxForm : public TNyForm {
    Q_OBJECT
public:
    explicit TLightBoxForm(QWidget* AOwner);

    /// Sets the widget in the window. The form owns it, and deletes the former one.
    void SetContents(QWidget* contents);
    QWidget* Contents() const { return m_contents; }

protected:
    void InitializeVariables() override;
    void UpdateCompProperties() override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void FormClick();
    void Fade();
    void AdjustLabelProperties();

    QWidget* m_contents = nullptr;
    QLabel* lbEscape;
    QTimer m_tmrHideLabel;
    int m_opacity = 0;  ///< opacity of the label, in percent
};
