#include "exchange/Pictures.h"

#include "core/Error.h"
#include "picture/RenderView.h"
#include "picture/ViewState.h"

void SaveWholePicture(const FrameKey& frame, const QString& fileName) {
    const QImage picture =
        RenderWhole(StateOfFile(frame), ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters);
    if (picture.isNull()) throw Error("creating JPEG from " + frame.file + " failed.");
    if (!picture.save(fileName, "JPG", 95)) throw Error(fileName);
}
