#include "picture/layers/CornerTexts.h"

#include <cmath>

#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"

namespace {

struct Source {
    const char* prefix;
    const QString& value;
};

QString firstOf(std::initializer_list<Source> sources,
                const std::function<QString(const QString&)>& display) {
    for (const Source& source : sources)
        if (!source.value.isEmpty()) return QLatin1String(source.prefix) + display(source.value);
    return {};
}

// Classes whose slices have a thickness.
bool hasSlices(const QString& sopClassUid) {
    static const QStringList classes{"1.2.840.10008.5.1.4.1.1.2",   "1.2.840.10008.5.1.4.1.1.4",
                                     "1.2.840.10008.5.1.4.1.1.4.1", "1.2.840.10008.5.1.4.1.1.2.1",
                                     "1.2.840.10008.5.1.4.1.1.4.4", "1.2.840.10008.5.1.4.1.1.20"};
    return classes.contains(sopClassUid);
}

// Builds the captions that need no template.
class BuiltInTexts {
public:
    BuiltInTexts(const ViewState& state, double zoom, CornerTexts& texts)
        : state(state), data(state.data), header(*state.image->header), zoom(zoom), texts(texts) {}

    void Build() {
        Patient();
        Study();
        Slice();
        Technique();
        Series();
    }

private:
    QString& Of(CornerTexts::Label label) { return texts.labels[label].text; }
    QString Read(int group, int element) const { return header.ReadTagValue(group, element); }

    void Patient() {
        Of(CornerTexts::LeftTop1) = PNToDisplayName(Read(0x0010, 0x0010));
        Of(CornerTexts::LeftTop2) = data.Sex + ' ' + FormatDicomDate(data.Birthdate);
        Of(CornerTexts::LeftTop3) = QStringLiteral("ID: ") + Read(0x0010, 0x0020);
        Of(CornerTexts::LeftTop4) = QStringLiteral("Acc: ") + Read(0x0008, 0x0050);
    }

    void Study() {
        Of(CornerTexts::RightTop1) = Read(0x0008, 0x0080);
        Of(CornerTexts::RightTop2) = QStringLiteral("Ref: ") + PNToDisplayName(Read(0x0008, 0x0090)) +
                                     QStringLiteral(" / Perf: ") + PNToDisplayName(Read(0x0008, 0x1050));
        Of(CornerTexts::RightTop3) = firstOf({{"Instance date: ", data.ImgDate},
                                              {"Content date: ", data.ContDate},
                                              {"Acq. date: ", data.AcqDate},
                                              {"Series date: ", data.SeriesDate},
                                              {"Study date: ", data.StudyDate}},
                                             FormatDicomDate);
        Of(CornerTexts::RightTop4) =
            firstOf({{"Instance time: ", data.ImgTime},
                     {"Content time: ", data.ContTime},
                     {"Acq. time: ", data.AcqTime},
                     {"Series time: ", data.SeriesTime},
                     {"Study time: ", data.StudyTime}},
                    [](const QString& time) { return FormatDicomTime(time, QStringLiteral("HH:mm:ss")); });
    }

    void Slice() {
        QString& slice = Of(CornerTexts::LeftBottom1);
        slice = QStringLiteral("SP: ") + FormatDecimalText(data.SliceLocation);
        if (hasSlices(data.SopClassUID))
            slice = (slice + QStringLiteral(" ST: ") + FormatDecimalText(data.SliceThickness) +
                     QStringLiteral(" mm"))
                        .trimmed();
        else if (data.sValue > 0)
            slice = (slice + QStringLiteral(" S-Value: ") + GeneralNumber(data.sValue)).trimmed();
    }

    void Technique() {
        const auto show = [this](CornerTexts::Label label, const char* name, double value) {
            if (value != 0) Of(label) = QLatin1String(name) + GeneralNumber(value);
        };
        show(CornerTexts::LeftBottom2, "mA: ", data.mA);
        show(CornerTexts::LeftBottom3, "kVP: ", data.kV);
        show(CornerTexts::LeftBottom3, "TE: ", data.TE);
        show(CornerTexts::LeftBottom2, "TR: ", data.TR);
        Of(CornerTexts::LeftBottom4) = QStringLiteral("W%1 / C%2")
                                           .arg(GeneralNumber(std::nearbyint(state.grey.width)),
                                                GeneralNumber(std::nearbyint(state.grey.center)));
    }

    void Series() {
        const int frame = state.frameNumber();
        Of(CornerTexts::RightBottom1) = QStringLiteral("Zoom factor: ") + GeneralNumber(zoom);
        Of(CornerTexts::RightBottom2) = QStringLiteral("%1 IMA %2")
                                            .arg(data.SeriesNum)
                                            .arg(frame != 1 ? data.ImageNum + frame - 1 : data.ImageNum);
        Of(CornerTexts::RightBottom3) = QStringLiteral("Pos: ") + Read(0x0018, 0x5100);
        Of(CornerTexts::RightBottom4) = Read(0x0018, 0x0015);
        Of(CornerTexts::MiddleTop) = data.SerDescr.isEmpty() ? Read(0x0018, 0x1030) : Read(0x0008, 0x103E);
        Of(CornerTexts::MiddleBottom) = Read(0x0020, 0x4000);
        Of(CornerTexts::MiddleDiagnosis) = data.AdmDiagnosis;
    }

    const ViewState& state;
    const DICOMdata& data;
    const TdcmHdrObj& header;
    const double zoom;
    CornerTexts& texts;
};

void applyOverlayTemplate(const TdcmOverlay& overlay, const CornerTextSource& source, CornerTexts& texts) {
    const auto fill = [&](int label, const QString& text) {
        const CornerTextTemplate form(text);
        if (form.KeepsCaption()) return;
        texts.labels[size_t(label)] = form.Fill(source);
        if (form.ShowsWindow()) texts.windowLabel = label;
    };
    for (int line = 0; line < 4; ++line) {
        fill(CornerTexts::LeftTop1 + line, overlay.LTLabel[size_t(line)]);
        fill(CornerTexts::RightTop1 + line, overlay.RTLabel[size_t(line)]);
        fill(CornerTexts::LeftBottom1 + line, overlay.LBLabel[size_t(line)]);
        fill(CornerTexts::RightBottom1 + line, overlay.RBLabel[size_t(line)]);
    }
    fill(CornerTexts::MiddleTop, overlay.MTLabel);
    fill(CornerTexts::MiddleBottom, overlay.MBLabel1);
    fill(CornerTexts::MiddleDiagnosis, overlay.MBLabel2);
}

}  // namespace

CornerTexts MakeCornerTexts(const ViewState& state, double exactZoom) {
    const double zoom = std::nearbyint(exactZoom * 100) / 100;
    CornerTexts texts;
    if (!state.image || !state.image->header) return texts;
    BuiltInTexts(state, zoom, texts).Build();
    if (!state.texts) return texts;
    const CornerTextSource source{state.image->header.get(), state.frameNumber(),
                                  std::nearbyint(state.grey.width), std::nearbyint(state.grey.center), zoom};
    for (const TdcmOverlay& overlay : *state.texts)
        if (overlay.SOPClassUID == state.data.SopClassUID || overlay.SOPClassUID == QLatin1String("{ALL}"))
            applyOverlayTemplate(overlay, source, texts);
    return texts;
}

QStringList MakeCineTexts(const ViewState& state) {
    const DICOMdata& data = state.data;
    QStringList lines{PNToDisplayName(data.PatientName) + QStringLiteral(", ID: ") + data.PatientID,
                      QStringLiteral("Study Date: %1, Ser. No.: %2")
                          .arg(FormatDicomDate(data.StudyDate))
                          .arg(data.SeriesNum),
                      QStringLiteral("Img: %1").arg(data.ImageNum)};
    if (data.FrameRate >= 1)
        lines += QStringLiteral("Recomm. Frame Rate: %1").arg(int(std::nearbyint(1000.0 / data.FrameRate)));
    return lines;
}
