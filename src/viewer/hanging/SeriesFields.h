#pragma once

#include <QWidget>

#include "viewer/hanging/ProtocolDraft.h"

class QButtonGroup;
class QComboBox;
class QLabel;
class QSpinBox;
class TNumEdit;

/// The fields "Settings": where and how the chosen series is hung.
class SeriesFields : public QWidget {
    Q_OBJECT
public:
    explicit SeriesFields(QWidget* parent = nullptr);

    /// Shows a series of the draft. Without a series all fields are disabled.
    void Show(const ProtocolDraft& draft, int series, const QString& description);

signals:
    /// The user has chosen a place. Number 0: the series is not shown.
    void Placed(ProtocolDraft::Place place);
    void Changed(const THPArray& hanging);  ///< a value other than the place was changed

private:
    QLayout* makeChoices(const QString& name, const QStringList& captions, QButtonGroup*& group,
                         const QList<QWidget*>& custom);
    void place(int monitor, int number);
    void change();

    QLabel* m_description;
    QComboBox *cbPosition, *cbRotation, *cbTiling;
    QSpinBox *seMonitor, *seZoom;
    QButtonGroup *gbZoom, *gbWindow;
    TNumEdit *edWidth, *edCen;
    THPArray m_shown;
    int m_views[2] = {1, 0};  ///< number of views on each monitor
    bool m_isShowing = false;
};
