/*
 * Saves a stored frame as a labelled JPEG. StoredStates collects a study's presentation states
 * once; SaveWholePicture looks up the frame's turn in them, renders, writes the side on top and
 * saves. It merely reads the states, so one set can serve many frames.
 */
#include "exchange/Pictures.h"

#include <QFontMetrics>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>

#include "core/Error.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "picture/DisplayState.h"
#include "picture/RenderView.h"
#include "picture/layers/CornerTextTemplate.h"
#include "picture/layers/OverlayTexts.h"
#include "picture/states/PrivatePRContainer.h"

namespace {

// Takes over just the flips and the angle. Without a stored state for the series, or a turn for
// this image, the view state stays as it was.
void turn(ViewState& state, const TprivatePRContainer& states) {
    const TdcmPRObj* stored = states.GetPRObj(state.data.SerInstUID);
    const auto turn = stored ? stored->GetTurn(RecordedImage(*state.image)) : std::nullopt;
    if (!turn) return;
    state.flipRight = turn->flipRight;
    state.flipDown = turn->flipDown;
    state.angle = turn->angle;
}

// "R CC" for a right breast seen from above. Empty for what has no side.
QString sideOf(const LoadedImage& image) {
    const QString side = GetTagText(QStringLiteral("0020,0062"), *image.header, image.key.frame);
    return side.isEmpty() ? side : (side + ' ' + image.data.ViewPosition).trimmed();
}

// Writes large letters with a broad outline, which can be read on any film, also when it is shown smaller.
void writeAtTop(QImage& picture, const QString& text) {
    // A fortieth of the shorter edge, at least 12: a picture of 3000 by 4000 pixels gets 75, one
    // of 400 by 400 gets 12.
    const QFont font = OverlayFont(std::max(12, std::min(picture.width(), picture.height()) / 40));
    const QFontMetrics metrics(font);
    QPainterPath letters;
    letters.addText((picture.width() - metrics.horizontalAdvance(text)) / 2.0, metrics.height(), font, text);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    // The pen is centred on the outline and covers the letters' edges too, so the white filling
    // has to come second.
    painter.strokePath(letters, QPen(Qt::black, metrics.height() / 6.0));
    painter.fillPath(letters, Qt::white);
}

}  // namespace

std::shared_ptr<const TprivatePRContainer> StoredStates(const TStudyInfo& study) {
    QStringList files = Archive::Instance().Box().presentationStates(study.StudyInstanceUID);
    if (files.isEmpty())  // the study may have been opened from a disc
        for (const TSeriesInfo& series : study.Series)
            for (const TImageInfo& image : series.Images)
                if (series.SerModality == "PR") files << image.ImgFilename;
    auto states = std::make_shared<TprivatePRContainer>();
    int scope = 0;
    states->AddPSFromFiles(files, scope);
    return states;
}

void SaveWholePicture(const FrameKey& frame, const TprivatePRContainer& states, const QString& fileName) {
    ViewState state = StateOfFile(frame);
    turn(state, states);
    QImage picture = RenderWhole(state, ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters);
    if (picture.isNull()) throw Error("creating JPEG from " + frame.file + " failed.");
    // The text is written after rendering, so it stays upright however the picture is turned.
    if (const QString side = sideOf(*state.image); !side.isEmpty()) writeAtTop(picture, side);
    if (!picture.save(fileName, "JPG", 95)) throw Error(fileName);
}
