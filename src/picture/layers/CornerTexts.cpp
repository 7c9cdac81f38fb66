/*
 * Builds the texts around a picture as plain strings, without drawing them. MakeCornerTexts works
 * in layers on one CornerTexts: BuiltInTexts writes the default captions, templates that match the
 * image's class replace some of them, and last come the study date and the note on a mask that is
 * not subtracted. These last two look at the finished captions, so they must stay behind the
 * templates. Window values go through `readable` for built-in texts and templates alike, so both
 * show the same numbers. MakeCineTexts is a separate, shorter path that also works without an
 * image.
 */
#include "picture/layers/CornerTexts.h"

#include <cmath>

#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "picture/layers/OverlayTexts.h"
#include "ui/language/Language.h"

namespace {

// Rounds to whole numbers. Values of a narrow window keep decimals, since windows of doses and parameter maps
// may lie between 0 and 1.
double readable(double value, const GreyScale& grey) {
    constexpr double narrow = 10;
    // A width of 0 or below is no window and has no logarithm, so it must leave before the log10
    // below.
    if (grey.width <= 0 || grey.width >= narrow) return std::nearbyint(value);
    // A width of 0.5 has a logarithm of about -0.3, rounded down to -1, which keeps 3 decimals; a
    // width of 5 keeps 2. The center is scaled by the width as well, so both have the same
    // precision.
    const double scale = std::pow(10, std::max(2.0, 2 - std::floor(std::log10(grey.width))));
    return std::nearbyint(value * scale) / scale;
}

QString text(const char* key, const char* english) {
    return TNyLocalize::Localize(key, english);
}

// `value` refers to a text held elsewhere, so a Source must not outlive the data it was made from;
// firstOf uses it within one call.
struct Source {
    const char *key, *caption;
    const QString& value;
};

// The order of the list is the precedence: the first text that is not empty is shown with its own
// caption. When all are empty the caption is left out too.
QString firstOf(std::initializer_list<Source> sources,
                const std::function<QString(const QString&)>& display) {
    for (const Source& source : sources)
        if (!source.value.isEmpty()) return text(source.key, source.caption) + ' ' + display(source.value);
    return {};
}

// Whether images of this class are slices with a thickness.
bool hasSlices(const QString& sopClassUid) {
    static const QStringList classes{"1.2.840.10008.5.1.4.1.1.2",   "1.2.840.10008.5.1.4.1.1.4",
                                     "1.2.840.10008.5.1.4.1.1.4.1", "1.2.840.10008.5.1.4.1.1.2.1",
                                     "1.2.840.10008.5.1.4.1.1.4.4", "1.2.840.10008.5.1.4.1.1.20"};
    return classes.contains(sopClassUid);
}

// Builds the captions that need no template.
class BuiltInTexts {
public:
    // Keeps references only and reads the header at once: the state must have an image with a
    // header, and state and texts must outlive this object.
    BuiltInTexts(const ViewState& state, double zoom, CornerTexts& texts)
        : m_state(state), m_data(state.data), m_header(*state.image->header), m_zoom(zoom), m_texts(texts) {}

    // Each step writes labels of its own, so the order of the steps does not matter; within
    // Technique it does.
    void Build() {
        Patient();
        Study();
        Slice();
        Technique();
        Series();
    }

private:
    QString& Of(CornerTexts::Label label) { return m_texts.labels[label].text; }
    // The name and the value; empty without a value.
    static QString Named(const char* name, const QString& value) {
        return value.isEmpty() ? value : QLatin1String(name) + value;
    }
    static QString Joined(QStringList parts, const char* separator) {
        // An empty part would leave a stray separator, such as " / " in front of a lone second
        // name.
        parts.removeAll({});
        return parts.join(separator);
    }
    QString Read(int group, int element) const { return m_header.ReadTagValue(group, element); }

    void Patient() {
        Of(CornerTexts::LeftTop1) = ShownName(Read(0x0010, 0x0010));
        Of(CornerTexts::LeftTop2) = m_data.Sex + ' ' + FormatDicomDate(m_data.Birthdate);
        Of(CornerTexts::LeftTop3) = Named("ID: ", Read(0x0010, 0x0020));
        Of(CornerTexts::LeftTop4) = Named("Acc: ", Read(0x0008, 0x0050));
    }

    void Study() {
        Of(CornerTexts::RightTop1) = Read(0x0008, 0x0080);
        Of(CornerTexts::RightTop2) = Joined({Named("Ref: ", ShownName(Read(0x0008, 0x0090))),
                                             Named("Perf: ", ShownName(Read(0x0008, 0x1050)))},
                                            " / ");
        Of(CornerTexts::RightTop3) = firstOf({{"CornerInstanceDate", "Instance date:", m_data.ImgDate},
                                              {"CornerContentDate", "Content date:", m_data.ContDate},
                                              {"CornerAcqDate", "Acq. date:", m_data.AcqDate},
                                              {"CornerSeriesDate", "Series date:", m_data.SeriesDate},
                                              {"CornerStudyDate", "Study date:", m_data.StudyDate}},
                                             FormatDicomDate);
        // The time is chosen independently of the date above, so the two captions can name
        // different sources.
        Of(CornerTexts::RightTop4) =
            firstOf({{"CornerInstanceTime", "Instance time:", m_data.ImgTime},
                     {"CornerContentTime", "Content time:", m_data.ContTime},
                     {"CornerAcqTime", "Acq. time:", m_data.AcqTime},
                     {"CornerSeriesTime", "Series time:", m_data.SeriesTime},
                     {"CornerStudyTime", "Study time:", m_data.StudyTime}},
                    [](const QString& time) { return FormatDicomTime(time, QStringLiteral("HH:mm:ss")); });
    }

    void Slice() {
        const QString thickness = ShownNumbers(FormatDecimalText(m_data.SliceThickness));
        QString technique;
        // A slice class without a thickness shows neither value; the S-Value is considered for
        // other classes only.
        if (hasSlices(m_data.SopClassUID))
            technique = thickness.isEmpty() ? thickness : "ST: " + thickness + " mm";
        else if (m_data.sValue > 0)
            technique = "S-Value: " + ShownNumbers(GeneralNumber(m_data.sValue));
        Of(CornerTexts::LeftBottom1) =
            Joined({Named("SP: ", ShownNumbers(FormatDecimalText(m_data.SliceLocation))), technique}, " ");
    }

    void Technique() {
        // Zero stands for a value that is not there, and then the label keeps what an earlier call
        // wrote.
        const auto show = [this](CornerTexts::Label label, const char* name, double value) {
            if (value != 0) Of(label) = QLatin1String(name) + ShownNumbers(GeneralNumber(value));
        };
        show(CornerTexts::LeftBottom2, "mA: ", m_data.mA);
        show(CornerTexts::LeftBottom3, "kVP: ", m_data.kV);
        // TE shares its label with kVP, and TR shares one with mA. The later call wins, so the
        // order of these four lines decides what is shown when both values exist.
        show(CornerTexts::LeftBottom3, "TE: ", m_data.TE);
        show(CornerTexts::LeftBottom2, "TR: ", m_data.TR);
        Of(CornerTexts::LeftBottom4) =
            ShownNumbers(QStringLiteral("W%1 / C%2")
                             .arg(GeneralNumber(readable(m_state.grey.width, m_state.grey)),
                                  GeneralNumber(readable(m_state.grey.center, m_state.grey))));
    }

    void Series() {
        const int frame = m_state.frameNumber();
        Of(CornerTexts::RightBottom1) =
            text("CornerZoom", "Zoom factor:") + ' ' + ShownNumbers(GeneralNumber(m_zoom));
        // Frames count on from the image number: image 7 shows 9 at frame 3. A template with
        // "[0020,0013]" shows the frame number itself, here 3.
        Of(CornerTexts::RightBottom2) = QStringLiteral("%1 IMA %2")
                                            .arg(m_data.SeriesNum)
                                            .arg(frame != 1 ? m_data.ImageNum + frame - 1 : m_data.ImageNum);
        Of(CornerTexts::RightBottom3) = Named("Pos: ", Read(0x0018, 0x5100));
        // Goes through GetTagText instead of Read to get the side behind the body part.
        Of(CornerTexts::RightBottom4) = GetTagText("0018,0015", m_header, frame);
        // Without a series description the protocol name stands in its place.
        Of(CornerTexts::MiddleTop) = m_data.SerDescr.isEmpty() ? Read(0x0018, 0x1030) : Read(0x0008, 0x103E);
        Of(CornerTexts::MiddleBottom) = Read(0x0020, 0x4000);
        Of(CornerTexts::MiddleDiagnosis) = m_data.AdmDiagnosis;
    }

    const ViewState& m_state;
    const DICOMdata& m_data;
    const TdcmHdrObj& m_header;
    const double m_zoom;
    CornerTexts& m_texts;
};

void applyOverlayTemplate(const TdcmOverlay& overlay, const CornerTextSource& source, CornerTexts& texts) {
    const auto fill = [&](int label, const QString& text) {
        const CornerTextTemplate form(text);
        // "[EMPTY]" keeps the built-in caption or that of an earlier template. Other templates
        // replace the whole label with its look, even when the filled text is empty.
        if (form.KeepsCaption()) return;
        texts.labels[size_t(label)] = form.Fill(source);
        if (form.ShowsWindow()) texts.windowLabel = label;
    };
    // Adding the line to the first label relies on the four labels of each corner following one
    // another in the enum.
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

// Adds the study date when no other text has it: later copies and reconstructions have their own.
void addStudyDate(const QString& date, CornerTexts& texts) {
    // Templates format dates with the same function, so the formatted day is what can be found in
    // their texts.
    const QString day = FormatDicomDate(date);
    for (int line = CornerTexts::RightTop1; line <= CornerTexts::RightTop4; ++line)
        if (texts.labels[size_t(line)].text.contains(day)) return;  // true also without a date
    texts.labels[CornerTexts::StudyDate].text = text("CornerStudyDate", "Study date:") + ' ' + day;
}

// "Not subtracted" for an image that names a mask, since views show it without subtracting the mask; else
// empty.
QString lackOfMask(const ViewState& state) {
    // The image is tested here because MakeCineTexts also calls this for a state without one.
    const bool lacks = state.image && state.image->header &&
                       state.image->header->ReadTagValue(0x0028, 0x1090) == QLatin1String("SUB");
    return lacks ? text("NotSubtracted", "Not subtracted") : QString();
}

}  // namespace

CornerTexts MakeCornerTexts(const ViewState& state, double exactZoom) {
    // Two decimals are kept: 1.23456 becomes 1.23. Built-in texts and templates both get this
    // rounded zoom.
    const double zoom = std::nearbyint(exactZoom * 100) / 100;
    CornerTexts texts;
    // Without a header the labels stay empty; BuiltInTexts and the source below rely on this
    // check.
    if (!state.image || !state.image->header) return texts;
    BuiltInTexts(state, zoom, texts).Build();
    const CornerTextSource source{state.image->header.get(), state.frameNumber(),
                                  readable(state.grey.width, state.grey),
                                  readable(state.grey.center, state.grey), zoom};
    // Matching overlays are applied in the order of the array, so a later one overrides an earlier
    // one. An entry for "{ALL}" has no lower rank than one for the class.
    for (const TdcmOverlay& overlay : state.texts ? *state.texts : TdcmOverlayArray())
        if (overlay.SOPClassUID == state.data.SopClassUID || overlay.SOPClassUID == QLatin1String("{ALL}"))
            applyOverlayTemplate(overlay, source, texts);
    addStudyDate(state.data.StudyDate, texts);
    // Added after the templates, since one for this label would otherwise replace the note. It
    // goes in front of the text that is there: "SP: 12" becomes "Not subtracted SP: 12".
    if (const QString lack = lackOfMask(state); !lack.isEmpty()) {
        QString& lowest = texts.labels[CornerTexts::LeftBottom1].text;
        lowest = lowest.isEmpty() ? lack : lack + ' ' + lowest;
    }
    return texts;
}

QStringList MakeCineTexts(const ViewState& state) {
    const DICOMdata& data = state.data;
    // In a file of several frames the frame number changes while the cine runs, whereas the image
    // number would stay the same.
    const bool isSeveral = state.image && state.image->frameCount > 1;
    QStringList lines{ShownName(data.PatientName) + QStringLiteral(", ID: ") + data.PatientID,
                      text("CineStudy", "Study Date: %1, Ser. No.: %2")
                          .arg(FormatDicomDate(data.StudyDate))
                          .arg(data.SeriesNum),
                      text("CineImage", "Img: %1").arg(isSeveral ? state.frameNumber() : data.ImageNum)};
    // The field is divided into 1000, so 40 is shown as 25 frames. The test also keeps a zero out
    // of the division.
    if (data.FrameRate >= 1)
        lines += text("CineRate", "Recomm. Frame Rate: %1").arg(int(std::nearbyint(1000.0 / data.FrameRate)));
    if (const QString lack = lackOfMask(state); !lack.isEmpty()) lines += lack;
    return lines;
}
