#pragma once

#include <QString>
#include <QStringList>
#include <array>

/// Makes DICOM series whose geometry and stored values are known, so that tests calculate what they expect:
///
///     Phantom ct(Phantom::CT);
///     ct.slices = 20;
///     const QStringList files = ct.write(folder);        // one for each slice, or one with all frames
///     EXPECT_EQ(frame->value(7, 9), ct.value(7, 9, 3));  // the stored value: column 7, row 9, slice 3
///
/// Change any field between construction and use. Columns, rows, slices and frames count from 0 here.
class Phantom {
public:
    using Point = std::array<double, 3>;
    enum Kind {
        CT,              ///< 16 bits, signed, from -1000 on
        MR,              ///< 12 bits, unsigned, with a window
        Ultrasound,      ///< colour, 8 bits
        UltrasoundClip,  ///< colour, the slices are the frames of one file
        EnhancedMR,  ///< one file; geometry, window and rescale stand in the functional groups of each frame
        Radiograph   ///< one large picture of 14 bits, no position in space
    };

    explicit Phantom(Kind kind);

    Kind kind;
    QString patientName = "Phantom^Anna", patientId = "PH-0001", birthDate = "19600229", sex = "F";
    QString characterSet = "ISO_IR 192";
    QString studyDate = "20240131", studyTime = "101112", studyId = "1", accessionNumber = "A-1";
    QString studyDescription = "Phantom study", seriesDescription = "Phantom series";
    QString studyUid, seriesUid, frameOfReferenceUid;  ///< new for each object; copy them to add to a study
    int seriesNumber = 1;
    /// Uncompressed, RLE, JPEG, JPEG-LS or deflated. DCMTK's programs convert to all but explicit little
    /// endian.
    QString transferSyntax = "1.2.840.10008.1.2.1";

    int columns = 64, rows = 48, slices = 5;
    Point origin = {-30, -40, 50};  ///< centre of the first pixel of slice 0, in millimetres
    Point rowDirection = {1, 0, 0}, columnDirection = {0, 1, 0};
    double columnSpacing = 0.8, rowSpacing = 1.25, sliceDistance = 3;
    double slope = 1, intercept = 0;
    double windowCenter = 40, windowWidth = 400;

    /// The centre of a block of 3 x 3 pixels with the highest value. Only one slice has this block.
    int markerColumn = 20, markerRow = 12, markerSlice = 2;
    Point markerPosition() const { return position(markerColumn, markerRow, markerSlice); }

    /// The stored value; colour pixels have samples 0, 1 and 2.
    int value(int column, int row, int slice, int sample = 0) const;
    int markerValue() const;
    /// Where the centre of a pixel lies in the patient.
    Point position(double column, double row, int slice) const;
    bool isColour() const { return kind == Ultrasound || kind == UltrasoundClip; }
    bool isMultiFrame() const { return kind == UltrasoundClip || kind == EnhancedMR; }
    QString sopClassUid() const;
    QString sopInstanceUid(int slice) const;
    QString modality() const;

    /// Writes the series ("IM0001.dcm" and so on) into the folder, which is made when missing, and returns
    /// the paths in the order of the slices. Throws std::runtime_error when a file cannot be written.
    QStringList write(const QString& folder) const;
};
