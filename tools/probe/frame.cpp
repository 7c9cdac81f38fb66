#include "Commands.h"
#include "core/Error.h"
#include "core/Files.h"
#include "dicom/DcmHdrObj.h"

int runFrame(const QStringList& args) {
    if (args.size() != 2) throw UsageError();
    TdcmHdrObj header(args[0]);
    const PixelFramePtr frame = header.IsValid() ? header.ReadFrame(FrameKey::parse(args[0]).frame) : nullptr;
    if (!frame) throw Error("No picture in " + args[0]);
    WriteFile(args[1], frame->bytes);
    print(QStringLiteral("%1 x %2, %3 sample(s) of %4 bits, %5, values %6 to %7")
              .arg(frame->columns)
              .arg(frame->rows)
              .arg(frame->samples)
              .arg(frame->bitsAllocated)
              .arg(frame->isSigned ? "signed" : "unsigned")
              .arg(frame->lowest)
              .arg(frame->highest));
    return 0;
}
