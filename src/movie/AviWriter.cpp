/*
 * Encodes pictures with libavcodec and lets libavformat write them as AVI into a ".part" file
 * beside the target. The constructor opens the encoder and writes the header, Add sends one frame
 * and writes the packets that are ready, and Finish drains the encoder, writes the trailer and
 * renames the file. The calls must come in that order, with Finish once at the end. Streams holds
 * all library objects, and its destructor removes the partial file unless Finish got to its end.
 */
#include "movie/AviWriter.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include <QFile>
#include <cstring>

#include "core/Error.h"
#include "platform/DurableFiles.h"

namespace {

constexpr int paletteColours = 256;

AVCodecID codecOf(AviWriter::Compressor compressor) {
    switch (compressor) {
        case AviWriter::Cinepak:
            return AV_CODEC_ID_CINEPAK;
        case AviWriter::Video1:
            return AV_CODEC_ID_MSVIDEO1;
        default:
            return AV_CODEC_ID_RAWVIDEO;
    }
}

// The pixels that an encoder takes, and Qt's format with the same bytes.
struct PixelForm {
    AVPixelFormat format;
    QImage::Format image;
    int bytes;
};

// The three values must describe the same bytes, since Add copies lines unchanged from the QImage
// to the frame. Uncompressed grey is stored as palette indexes, for which Add supplies the
// palette.
PixelForm formOf(const AviWriter::Options& options) {
    switch (options.compressor) {
        case AviWriter::Cinepak:
            return options.grey ? PixelForm{AV_PIX_FMT_GRAY8, QImage::Format_Grayscale8, 1}
                                : PixelForm{AV_PIX_FMT_RGB24, QImage::Format_RGB888, 3};
        case AviWriter::Video1:
            return {AV_PIX_FMT_RGB555LE, QImage::Format_RGB555, 2};
        default:
            return options.grey ? PixelForm{AV_PIX_FMT_PAL8, QImage::Format_Grayscale8, 1}
                                : PixelForm{AV_PIX_FMT_BGR24, QImage::Format_BGR888, 3};
    }
}

void check(int result, const char* step) {
    // The libraries report errors as negative numbers. Positive results are successes, too:
    // avformat_write_header may return 1.
    if (result >= 0) return;
    char text[AV_ERROR_MAX_STRING_SIZE] = {};
    av_strerror(result, text, sizeof text);
    throw Error(QStringLiteral("%1: %2").arg(step, text));
}

}  // namespace

struct AviWriter::Streams {
    AVFormatContext* file = nullptr;
    AVCodecContext* encoder = nullptr;
    AVStream* stream = nullptr;
    AVFrame* frame = av_frame_alloc();
    AVPacket* packet = av_packet_alloc();
    QString partName;
    qint64 frames = 0;
    bool isFinished = false;

    ~Streams() {
        av_packet_free(&packet);
        av_frame_free(&frame);
        avcodec_free_context(&encoder);
        // The file must be closed before its context is freed, which holds the pointer to it, and
        // before the partial file is removed.
        if (file) avio_closep(&file->pb);
        avformat_free_context(file);
        if (!isFinished) QFile::remove(partName);
    }
};

bool AviWriter::CanWrite() {
    return true;
}

bool AviWriter::IsAvailable(Compressor compressor) {
    return avcodec_find_encoder(codecOf(compressor)) != nullptr;
}

AviWriter::AviWriter(const QString& fileName, const Options& options)
    : m_fileName(fileName), m_options(options), m_streams(std::make_unique<Streams>()) {
    // When a step below throws, ~AviWriter does not run, but m_streams is already built and its
    // destructor cleans up.
    Streams& s = *m_streams;
    s.partName = fileName + ".part";
    const QByteArray name = QFile::encodeName(s.partName);
    check(avformat_alloc_output_context2(&s.file, nullptr, "avi", name.constData()), "AVI");
    const AVCodec* codec = avcodec_find_encoder(codecOf(options.compressor));
    if (!codec) throw Error("A suitable compressor cannot be found.");
    s.encoder = avcodec_alloc_context3(codec);
    s.stream = avformat_new_stream(s.file, codec);
    if (!s.encoder || !s.stream || !s.frame || !s.packet) throw Error("There is not enough memory.");

    s.encoder->width = options.size.width();
    s.encoder->height = options.size.height();
    s.encoder->pix_fmt = formOf(options).format;
    // One tick is one frame: 40 ms gives a time base of 40/1000 s and a rate of 1000/40 = 25
    // frames per second.
    s.encoder->time_base = s.stream->time_base = {options.frameTimeMs, 1000};
    s.encoder->framerate = s.stream->avg_frame_rate = {1000, options.frameTimeMs};
    AVDictionary* quick = nullptr;
    if (options.compressor == Cinepak) {  // encodes a large frame in 0.6 s instead of 1.5 s
        av_dict_set(&quick, "max_strips", "1", 0);
        av_dict_set(&quick, "max_extra_cb_iterations", "0", 0);
    }
    // The result is checked only after the dictionary is freed, because check may throw.
    const int opened = avcodec_open2(s.encoder, codec, &quick);
    av_dict_free(&quick);
    check(opened, "Compressor");
    check(avcodec_parameters_from_context(s.stream->codecpar, s.encoder), "AVI");

    // av_frame_get_buffer needs the format and size to know how much to allocate.
    s.frame->format = s.encoder->pix_fmt;
    s.frame->width = s.encoder->width;
    s.frame->height = s.encoder->height;
    check(av_frame_get_buffer(s.frame, 0), "Frame");
    // Players expect uncompressed pictures in AVI files from the last line to the first.
    if (options.compressor == Uncompressed) av_opt_set(s.file->priv_data, "flipped_raw_rgb", "1", 0);
    check(avio_open(&s.file->pb, name.constData(), AVIO_FLAG_WRITE), qPrintable(fileName));
    check(avformat_write_header(s.file, nullptr), qPrintable(fileName));
}

AviWriter::~AviWriter() = default;

void AviWriter::Add(const QImage& picture) {
    Streams& s = *m_streams;
    const PixelForm form = formOf(m_options);
    // Stretches to the video's size without keeping the proportions.
    QImage image = picture.size() == m_options.size ? picture : picture.scaled(m_options.size);
    // Needed for Video1, which has no grey form: the colours are removed here and the grey is then
    // stored as RGB555.
    if (m_options.grey) image = image.convertToFormat(QImage::Format_Grayscale8);
    image = image.convertToFormat(form.image);
    // The encoder may still hold the previous frame's buffer; then this gives the frame a copy of
    // its own.
    check(av_frame_make_writable(s.frame), "Frame");
    const int height = image.height(), lineSize = image.width() * form.bytes;
    for (int line = 0; line < height; ++line) {
        const int target = m_options.compressor == Uncompressed ? height - 1 - line : line;
        // Copied line by line because lines in the frame may be padded: 100 RGB pixels fill 300
        // bytes, but linesize can be larger.
        std::memcpy(s.frame->data[0] + qsizetype(target) * s.frame->linesize[0], image.constScanLine(line),
                    size_t(lineSize));
    }
    if (form.format == AV_PIX_FMT_PAL8) {
        auto* palette = reinterpret_cast<quint32*>(s.frame->data[1]);
        // Each index stands for its own grey, opaque: 128 becomes 0xFF808080.
        for (quint32 grey = 0; grey < paletteColours; ++grey) palette[grey] = 0xFF000000u | grey * 0x010101u;
    }
    s.frame->pts = s.frames++;
    check(avcodec_send_frame(s.encoder, s.frame), "Compressor");
    Encode(false);
}

void AviWriter::Encode(bool atEnd) {
    Streams& s = *m_streams;
    // A null frame tells the encoder that no more follow, so it releases the packets it has held
    // back.
    if (atEnd) check(avcodec_send_frame(s.encoder, nullptr), "Compressor");
    for (;;) {
        const int received = avcodec_receive_packet(s.encoder, s.packet);
        // EAGAIN means that the encoder wants another frame first, EOF that it is drained.
        if (received == AVERROR(EAGAIN) || received == AVERROR_EOF) return;
        check(received, "Compressor");
        s.packet->stream_index = s.stream->index;
        s.packet->duration = 1;
        // Writing the header may have changed the stream's time base. The duration of one frame is
        // set before, so that it is converted as well.
        av_packet_rescale_ts(s.packet, s.encoder->time_base, s.stream->time_base);
        check(av_interleaved_write_frame(s.file, s.packet), qPrintable(m_fileName));
    }
}

void AviWriter::Finish() {
    Streams& s = *m_streams;
    Encode(true);
    // The trailer still writes to the file, so it comes before closing.
    check(av_write_trailer(s.file), qPrintable(m_fileName));
    check(avio_closep(&s.file->pb), qPrintable(m_fileName));
    // The older file is replaced only here, when the new one is complete and flushed.
    if (!DurableFiles::flush(s.partName) || !DurableFiles::rename(s.partName, m_fileName))
        throw Error(m_fileName + " cannot be written");
    s.isFinished = true;
}
