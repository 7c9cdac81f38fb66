#pragma once

#include <QWidget>

class QToolButton;

enum class TFoldStatus { fsExpanded, fsCollapsed };
/// foHorizontal folds the width away, foVertical the height.
enum class TFoldOrientation { foHorizontal, foVertical };

/// A panel that folds to a strip with an arrow and its caption, and unfolds to its last size.
///
/// Put the controls on ContentsWidget(), with a layout of your own. The strip stands at the left of the
/// contents. In a QSplitter the panel changes its share of the space, in a layout its minimum and maximum
/// size.
class TFoldPanel : public QWidget {
    Q_OBJECT
public:
    explicit TFoldPanel(TFoldOrientation orientation, QWidget* parent = nullptr);

    QWidget* ContentsWidget() const { return m_contents; }
    void SetCaption(const QString& Caption);
    QString Caption() const { return FCaption; }

    void Collaps();
    void Expand();
    bool isCollapsed() const { return m_status == TFoldStatus::fsCollapsed; }
    bool isExpanded() const { return !isCollapsed(); }
    void SetFoldStatus(TFoldStatus Value);

    /// The width or height that the panel gets when it unfolds. Follows the size of the unfolded panel.
    int LastDim() const { return FLastDim; }
    void SetLastDim(int Value);
    /// Width or height of the folded strip.
    int CollapsedSize() const;
    QSize sizeHint() const override;

signals:
    /// The user clicked the arrow; a handler may set `DoFoldAction` to false.
    void OnFoldClick(TFoldStatus Status, bool& DoFoldAction);
    void BeforeExpand();
    void AfterExpand();
    void BeforeCollaps();
    void AfterCollaps();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void Click();
    void ApplyStatus();

    TFoldOrientation m_orientation;
    TFoldStatus m_status = TFoldStatus::fsExpanded;
    QString FCaption;
    QToolButton* m_arrow;
    QWidget* m_contents;
    int FLastDim = 0;
    bool m_folding = false;
};
