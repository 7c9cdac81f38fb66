#pragma once

#include <QList>
#include <QSize>
#include <map>
#include <memory>

#include "dicom/Frames.h"
#include "picture/PixelSpacing.h"
#include "picture/pixels/WindowChoice.h"
#include "picture/states/PresentationState.h"

class TdcmHdrObj;

/// The image's own values that a presentation state has to repeat for other programs.
struct ImageFacts {
    QSize size;
    TPixelSpacing shape;
    double slope = 1, intercept = 0;
    PRWindow window;                           ///< the window shown; a computed one when the file has none
    GreyWindow fileWindow, tableWindow;        ///< tableWindow applies after the VOI table
    std::shared_ptr<const TdcmHdrObj> header;  ///< null when the file cannot be read
    std::shared_ptr<const ValueTable> voiTable;
};

/// The facts of the images that one state refers to.
class SeriesFacts {
public:
    /// Reads the files in several threads.
    void Read(const QList<FrameKey>& pictures);
    /// The facts of an unknown image are empty.
    const ImageFacts& Of(const FrameKey& picture) const;
    /// Whether all images have the same slope and intercept, so that they can be written into the state.
    bool HasCommonScale() const { return m_hasCommonScale; }

private:
    std::map<QString, std::map<int, ImageFacts>> m_facts;  // by file and frame
    bool m_hasCommonScale = true;
};

/// Converts a window for modality values into one that gives the image's stored values the same greys.
PRWindow InStoredValues(const PRWindow& window, const ImageFacts& image);
