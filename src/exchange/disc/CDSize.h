#pragma once

#include <QWidget>

/// Shows how a project fits onto a disc: what the disc holds already, what the project needs, and a scale in
/// megabytes. Upright when it is taller than wide.
class TCDSize : public QWidget {
    Q_OBJECT
public:
    explicit TCDSize(QWidget* parent = nullptr);

    enum class Medium { Unknown, None, Present };
    /// Sizes in MB, which count only when `medium` is Present.
    void SetMedium(Medium medium, int MaxCDSize = 0, int MemOccupied = 0);
    /// Sets the size of the project, in MB.
    void SetMemShaded(int MemShaded);
    /// Whether the disc has more room than the project needs. Exactly as much is not enough.
    bool Fits() const { return FMemShaded + FMemOccupied < FMaxCDSize; }

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void PaintScale(QPainter& painter, int length, int maxMemory) const;

    Medium m_medium = Medium::Unknown;
    int FMaxCDSize = 0, FMemOccupied = 0, FMemShaded = 0;
};
