#pragma once

#include <QImage>

#include "database/StudyInfo.h"
#include "dicom/DcmBaseObj.h"
#include "dicom/DcmHdrObj.h"

/// How the pixels of a new image are stored: grey in three depths, or colour.
enum TSCType { SC_8bit, SC_12bit, SC_16bit, SC_24bit };
int BytesPerPixel(TSCType type);

/// Makes a secondary capture: an image object out of a picture or of raw pixels. Each LoadImage begins a new
/// object with new UIDs, so other elements are added after it.
class TdcmSCObj : public TdcmBaseObj {
public:
    TdcmSCObj();

    /// False for a picture without pixels.
    bool LoadImage(const QImage& picture, TSCType type);
    /// Loads a ".BMP" file, or a ".RAW" file with this number of rows and columns. Raw pixels are taken as
    /// they are; with 12 or 16 bits they have two bytes, little endian. False for any other file, and for one
    /// that is too short for its size.
    bool LoadImage(const QString& fileName, TSCType type, int rows = 0, int columns = 0);
    /// False without pixels, or when the file could not be written (the log has the reason).
    bool SaveSCObject(const QString& fileName) const;

    TdcmHdrObj Dataset;

private:
    void InitializeDataset(TSCType type, const char* greyInterpretation);
    void SetPixels(const QByteArray& pixels, TSCType type, int rows, int columns);
};

/// The UIDs, numbers and marks of a new image in its study.
struct NewImagePlace {
    QString seriesUid, sopUid;
    int seriesNumber = 1, imageNumber = 1;
    QString seriesDescription = {};
    bool isCapture = false;           ///< the picture was taken from another object
    bool isLossy = false;             ///< the pixels of that other object have been compressed with losses
    QString patientOrientation = {};  ///< directions to the right and downwards: "L\P"
};

/// Writes a picture as an image file of this study. False when it fails; then there is no file of that name.
bool CreateDcmImage(const QImage& picture, TSCType type, const TStudyInfo& study, const NewImagePlace& place,
                    const QString& outputFile);
