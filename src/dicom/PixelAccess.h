#pragma once

#include "dicom/DICOM.h"
#include "dicom/DcmHdrObj.h"

/// Reads frames for one thread. Plain pixels come from the file itself; the toolkit's dataset is opened only
/// for compressed and deflated ones, and stays open, so that the next frame of the file needs no search.
/// Where a film has a table of its frames, they are read one by one: opening the whole film takes as long as
/// reading it, and on a slow disc the picture would stand still meanwhile.
class PixelAccess {
public:
    /// Frames count from 1; a larger number than there are gives the last one. Only reads the header, which
    /// several threads can share. Null, with a line in the log, when there is no picture.
    PixelFramePtr ReadFrame(const TdcmHdrObj& header, int frame);
    /// The colour model of the frame read last.
    const QString& ColorModel() const { return m_colorModel; }

    /// The toolkit's dataset with the header's file; null without the toolkit, empty when it cannot read the
    /// file.
    IDcmDataset* Dataset(const TdcmHdrObj& header);
    /// Closes the file: needed before it is replaced, and after it has changed.
    void Close();

private:
    bool LoadAlone(const TdcmHdrObj& header, int frame);
    bool LoadRepaired(const TdcmHdrObj& header);
    bool LoadCopy(const TdcmHdrObj& header, const QByteArray& pixels = {});

    DatasetPtr m_dataset;
    QString m_file;    ///< the file that the dataset holds, or could not read
    FrameKey m_alone;  ///< the only frame in the dataset, when it does not hold a complete file
    QString m_colorModel;
};
