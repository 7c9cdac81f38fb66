#pragma once

#include <QPointF>
#include <QRect>
#include <QSize>
#include <QTransform>
#include <optional>
#include <utility>

#include "dicom/Frames.h"
#include "dicom/Vec3.h"
#include "picture/PixelSpacing.h"

/// The one map between the spaces of a view. Everything that draws, points or measures asks it and calculates
/// nothing itself.
///
///   patient  millimetres in the patient's own space, which images of one examination share
///   image    columns and rows as they are stored; the first pixel reaches from 0 to 1
///   turned   pixels after stretching to true proportion, flips and turn
///   screen   device pixels of the view's client area
///
/// A plain value: copy it, keep it, use it in any thread.
class ViewGeometry {
public:
    /// `shape` gives the proportion of a pixel; one that is not valid counts as square.
    void setImage(QSize stored, const FrameInfo& info, const TPixelSpacing& shape);
    /// First the flips, then the turn, clockwise.
    void setTurn(bool flipRight, bool flipDown, double degrees);
    void setClient(QSize client);
    /// `position` is the upper left corner of the turned picture on the screen.
    void setZoom(double percent, QPointF position);

    QPointF turnedFromImage(QPointF point) const;
    QPointF imageFromTurned(QPointF point) const;
    QPointF screenFromImage(QPointF point) const;
    QPointF imageFromScreen(QPointF point) const;
    /// screenFromImage as a matrix, for painters and for resampling.
    QTransform imageToScreen() const;

    /// The image pixel under a screen pixel; nothing outside the image.
    std::optional<QPoint> pixelAt(QPoint screen) const;

    /// The place in the patient; nothing when the image has no orientation, position or spacing.
    std::optional<Vec3> patientFromImage(QPointF point) const;
    struct PlanePoint {
        QPointF image;
        double distance = 0;  ///< millimetres along the normal, signed
    };
    std::optional<PlanePoint> imageFromPatient(const Vec3& point) const;

    QSize storedSize() const { return m_stored; }
    QSize turnedSize() const;
    QSize clientSize() const { return m_client; }
    double zoom() const { return m_zoom; }  ///< screen pixels for each pixel of the turned picture
    QPointF position() const { return m_position; }
    double degrees() const { return m_degrees; }
    bool isQuarterTurn() const;
    /// Visible part of the turned picture; empty when it lies outside the view.
    QRect fov() const;
    /// The rectangle of the whole picture on the screen.
    QRect pictureRect() const;

    /// Letters of the patient's directions at the left and the top edge of the view. Patient Orientation
    /// replaces the image's own orientation when it is not empty. It has letters for whole axes only, so a
    /// picture that is turned by more than 25 degrees from them gets none.
    std::pair<QString, QString> edgeLetters(const QString& patientOrientation) const;

private:
    QPointF directionInImage(QPointF screen) const;

    QSize m_stored;
    double m_stretchX = 1, m_stretchY = 1;
    bool m_flipRight = false, m_flipDown = false;
    double m_degrees = 0;
    QSize m_client;
    double m_zoom = 1;
    QPointF m_position;

    bool m_hasPlane = false;
    Vec3 m_row, m_column, m_origin;
    double m_spacingX = 0, m_spacingY = 0;
    QString m_orientation;

    QTransform m_toTurned, m_toImage;
    void updateMaps();
};

/// Letters of a direction given in the patient's coordinates, the strongest first: "LPH". Empty on exact
/// ties.
QString DirectionLetters(const Vec3& direction);
