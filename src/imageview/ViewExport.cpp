// What leaves a view as a file, and what the import changes in its picture.

#include <QFileInfo>
#include <QPainter>
#include <QSaveFile>
#include <cmath>

#include "core/Error.h"
#include "imageview/DocumentPanel.h"
#include "imageview/View.h"
#include "picture/RenderView.h"

namespace {

constexpr int jpegQuality = 75;

// The stored pixels, 16-bit ones as unsigned modality values.
QByteArray rawPixels(const LoadedImage& image) {
    const PixelFrame& frame = *image.frame;
    if (frame.bitsAllocated == 8) return frame.bytes;
    QByteArray raw;
    raw.reserve(frame.bytes.size());
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.columns; ++x) {
            const double value = ModalityValue(frame, image.info, frame.value(x, y));
            const auto word = quint16(std::clamp(std::nearbyint(value), 0.0, 65535.0));
            raw.append(char(word & 0xFF)).append(char(word >> 8));
        }
    return raw;
}

void save(const QString& name, const std::function<bool(QIODevice&)>& write) {
    QSaveFile file(name);
    if (!file.open(QIODevice::WriteOnly) || !write(file) || !file.commit())
        throw Error(name + " could not be written: " + file.errorString());
}

}  // namespace

void TdView::SaveToFile(const QString& fileName) const {
    const QString type = QFileInfo(fileName).suffix().toUpper();
    const auto writeAll = [](const QByteArray& content) {
        return [content](QIODevice& file) { return file.write(content) == content.size(); };
    };
    if (type == "HTM" || type == "HTML") {
        if (IsReportActive()) save(fileName, writeAll(m_document->Content()));
        return;
    }
    if (!HasImage()) return;
    if (type != "JPG" && type != "JPEG" && type != "BMP") {
        save(fileName, writeAll(rawPixels(*m_state.image)));
        return;
    }
    const QImage picture =
        RenderView(StateOf(*this), m_state.client,
                   ViewLayer::Picture | ViewLayer::Overlay | ViewLayer::Shutters | ViewLayer::Drawings);
    save(fileName, [&](QIODevice& file) {
        return type == "BMP" ? picture.save(&file, "BMP") : picture.save(&file, "JPEG", jpegQuality);
    });
}

QImage TdView::GetOriginalBitmap() const {
    return RenderView(StateOf(*this), {}, ViewLayer::Picture);
}

void TdView::BurnAnnotationIntoBuffer(const QString& text, int x, int y, int size) {
    if (!HasImage()) return;
    const PixelFrame& before = *m_state.image->frame;
    QImage letters(before.columns, before.rows, QImage::Format_Grayscale8);
    letters.fill(0);
    QPainter painter(&letters);
    QFont font;
    font.setPixelSize(std::max(1, size));
    font.setStyleStrategy(QFont::NoAntialias);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(QPoint(x, y + painter.fontMetrics().ascent()), text);
    painter.end();

    auto burned = std::make_shared<PixelFrame>(before);
    // Bright, whichever way the grey scale runs.
    const bool inverted = m_state.data.Monochrome == 1;
    const int highest =
        before.samples == 3 ? 255 : (1 << (before.bitsStored - (before.isSigned ? 1 : 0))) - 1;
    const int lowest = before.isSigned ? -(1 << (before.bitsStored - 1)) : 0;
    const int bright = inverted ? lowest : highest;
    for (int row = 0; row < before.rows; ++row) {
        const uchar* line = letters.constScanLine(row);
        for (int column = 0; column < before.columns; ++column) {
            if (line[column] < 128) continue;
            const qsizetype pixel = qsizetype(row) * before.columns + column;
            if (before.bitsAllocated == 16)
                reinterpret_cast<quint16*>(burned->bytes.data())[pixel] = quint16(bright);
            else
                for (int s = 0; s < before.samples; ++s)
                    burned->bytes[pixel * before.samples + s] = char(bright);
        }
    }
    burned->lowest = std::min(before.lowest, bright);
    burned->highest = std::max(before.highest, bright);
    auto image = std::make_shared<LoadedImage>(*m_state.image);
    image->frame = image->picture = burned;
    m_state.image = image;
    m_state.picture = burned;
    changed();
}
