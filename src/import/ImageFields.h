#pragma once

#include <QWidget>

class QComboBox;
class QGridLayout;
class QLabel;
class QLineEdit;

/// What the user says about one picture.
struct ImageValues {
    double kvp = 0, mAS = 0, Dose = 0;
    QString DoseEntity = QStringLiteral("dGy");
    QString Description, BodyPart, Laterality, ViewPosition;
    bool Head = true, Left = true;  ///< orientation markers: head above, left side at the right
};

/// The fields of one picture, in a line below it. In a narrow window the description has a line of its own.
class ImageFields : public QWidget {
    Q_OBJECT
public:
    explicit ImageFields(QWidget* parent = nullptr);

    /// Writes the fields into `values`. Markers have no field here and keep their value.
    void TakeInto(ImageValues& values) const;
    void Show(const ImageValues& values);
    void Clear() { Show({}); }
    void SetHeading(const QString& text);

    QComboBox *cbBodyPart, *cbLaterality, *cbViewPosition, *cbDoseEntity;
    QLineEdit *edImageDescription, *seKVP, *seMA, *seDose;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void Arrange(bool isNarrow);

    QLabel* m_heading;
    QGridLayout* m_grid;
    QList<QWidget*> m_fields;  ///< in a line; the description is the fourth
    bool m_isNarrow = false;
};
