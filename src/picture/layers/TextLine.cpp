/*
 * Gives three texts their places on one line by handing out room in a fixed order: a centred
 * middle text first, then the left one, then the right one, and last a middle text that may be
 * cut. Each step measures what the earlier ones have left, so their order matters.
 */
#include "picture/layers/TextLine.h"

#include <QFontMetrics>
#include <algorithm>

namespace {

constexpr int edge = 8, gap = 6;
constexpr int fewestLetters = 4;  // a text that is cut to less, with its dots, is left out

QFontMetrics metricsOf(QFont font, const TextLine::Part& part) {
    font.setBold(part.bold);
    return QFontMetrics(font);
}

}  // namespace

TextLine Fitted(TextLine line, const QFont& font, int width, int taken) {
    const auto widthOf = [&](const TextLine::Part& part) {
        return part.text.isEmpty() ? 0 : metricsOf(font, part).horizontalAdvance(part.text);
    };
    const auto shorten = [&](TextLine::Part& part, int room) {
        if (widthOf(part) <= room) return;
        part.text = metricsOf(font, part).elidedText(part.text, Qt::ElideRight, room);
        if (part.text.size() < fewestLetters) part.text.clear();
    };
    const int rightEnd = width - edge - taken, middle = widthOf(line.middle);
    const bool centred = line.keepsMiddle && middle > 0;
    // In a width of 400, a kept middle text of 100 leaves the left one the room from 8 to 144.
    const int leftEnd = centred ? (width - middle) / 2 - gap : rightEnd;

    line.left.x = edge;
    if (line.keepsLeft)
        shorten(line.left, leftEnd - edge);
    else if (widthOf(line.left) > leftEnd - edge)
        line.left.text.clear();
    const int left = widthOf(line.left), afterLeft = left > 0 ? edge + left + gap : edge;

    const int right = widthOf(line.right), beginOfRight = rightEnd - right;
    if (beginOfRight < (centred ? (width + middle) / 2 + gap : afterLeft)) line.right.text.clear();
    line.right.x = beginOfRight;

    const int beforeRight = line.right.text.isEmpty() ? rightEnd : beginOfRight - gap;
    if (!centred) shorten(line.middle, beforeRight - afterLeft);
    const int shown = widthOf(line.middle), wanted = (width - shown) / 2;
    // The left bound wins over the right one. With 150 wanted and a left text that needs the room
    // up to 180, the middle one begins at 180.
    line.middle.x = centred ? wanted : std::max(afterLeft, std::min(wanted, beforeRight - shown));
    return line;
}
