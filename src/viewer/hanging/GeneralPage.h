#pragma once

#include <QWidget>

#include "viewer/hanging/ProtocolDraft.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QRadioButton;
class QSpinBox;
class ScreenMap;

/// The page "General": how studies without a protocol of their own open. The grids are shared with the page
/// "Specific".
class GeneralPage : public QWidget {
    Q_OBJECT
public:
    /// The draft outlives the page.
    GeneralPage(ProtocolDraft& draft, QSize monitor, const QString& modalities);

    /// Writes the choices of this page into the protocol.
    void TakeInto(HangingProtocol& protocol) const;
    /// Says in a sentence which studies open with the choices of this page.
    void SetReach(const QString& text);
    QWidget* FirstField() const;

signals:
    void GridChanged();

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    QLayout* makeLayout(const HangingProtocol& screen, QSize monitor);
    QLayout* makeTools(const HangingProtocol& screen);
    QLayout* makeGrids();

    ProtocolDraft& m_draft;
    QLabel* m_reach;
    QRadioButton *rbAuto, *rbDefine, *rbSeries, *rbImage;
    QList<QSpinBox*> m_grids;  ///< rows and columns, of each monitor
    ScreenMap* m_screen;
    QComboBox *cbMode, *cbTools, *cbWindowing, *cbZoom;
    QCheckBox *cboxTextOL, *cboxBmpOL;
};
