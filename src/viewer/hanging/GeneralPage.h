#pragma once

#include <QWidget>

#include "viewer/hanging/ProtocolDraft.h"

class QCheckBox;
class QComboBox;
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
    QWidget* FirstField() const;

signals:
    void GridChanged();

private:
    QLayout* makeLayout(const HangingProtocol& screen, QSize monitor);
    QLayout* makeTools(const HangingProtocol& screen);
    QLayout* makeGrids();

    ProtocolDraft& m_draft;
    QRadioButton *rbAuto, *rbDefine, *rbSeries, *rbImage;
    QList<QSpinBox*> m_grids;  ///< rows and columns, of each monitor
    ScreenMap* m_screen;
    QComboBox *cbMode, *cbTools, *cbWindowing, *cbZoom;
    QCheckBox *cboxTextOL, *cboxBmpOL;
};
