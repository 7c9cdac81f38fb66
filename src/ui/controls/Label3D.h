#pragma once

#include <QWidget>

/// A text with an edge of its own, so that it can be read on any ground; it can be turned, framed, and open
/// an address when it is clicked.
class TLabel3D : public QWidget {
    Q_OBJECT
public:
    enum TTextStyle { tsNone, tsRaised, tsLightRaised, tsRecessed, tsHeavyRecessed, tsShadow };
    enum TLabelStyle { lsDefault, lsWWWAddress, lsEMailAddress };

    explicit TLabel3D(const QString& Caption = {}, QWidget* parent = nullptr);

    void SetCaption(const QString& Caption);
    QString Caption() const { return FCaption; }
    void SetAlignment(Qt::Alignment Value);
    /// Degrees against the clock; kept from 0 to 360.
    void SetEscapement(int Value);
    int Escapement() const { return FEscapement; }
    void SetTextStyle(TTextStyle Value);
    void SetShift(int Value);  ///< distance of the text's shadow
    void SetBorder(bool Value);
    void SetEllipsis(Qt::TextElideMode Value);
    /// With a link style a click opens `Address` in the browser or writes a mail to it.
    void SetLink(TLabelStyle Style, const QString& Address);

    QSize sizeHint() const override;

signals:
    void OnClick();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    QSize TextSize() const;

    QString FCaption, FAddress;
    Qt::Alignment FAlignment = Qt::AlignLeft | Qt::AlignTop;
    Qt::TextElideMode FEllipsis = Qt::ElideNone;
    TTextStyle FTextStyle = tsHeavyRecessed;
    TLabelStyle FLabelStyle = lsDefault;
    int FEscapement = 0;
    int FShift = 1;
    bool FBorder = false;
    bool m_hovered = false;
};
