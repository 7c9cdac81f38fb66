/*
 * Checks the stored text form of measurements: ReadEntry turns a text into an entry or gives
 * nothing, and WriteEntry turns it back. Backslashes separate the fields, beginning with the image
 * uid and frame, then the number of the kind. Round trips must give the same characters, older
 * forms must still be read, and damaged texts must be refused.
 */
#include <gtest/gtest.h>

#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementStore.h"

namespace {

// Gives the part before the kind: uid, a # and the frame. Calibrations are written without # and
// frame, as they count for the whole image.
QString key(const char* rest) {
    return QStringLiteral("1.2.3#2\\") + QString::fromUtf8(rest);
}

TEST(MeasurementText, EveryKindComesBackAsItWas) {
    const QString texts[] = {
        key("5\\12.3mm\\18\\20\\30\\40\\12.34375"),
        key("8\\45.0°/135.0°\\1\\2\\3\\4\\5\\6\\7\\8\\9\\10"),
        key("8\\105.0°\\50\\60\\90\\60\\50\\60\\45\\30\\50\\60\\3\\NOR"),
        key("9\\12\\-5\\40 / SD: 3.0\\10\\11\\20\\21"),
        key("9\\\\\\\\10\\11\\20\\21"),
        key("17\\12\\-5\\40 / SD: 3.5\\10\\11\\20\\21"),
        key("17\\\\\\\\10\\11\\20\\21\\2\\NOR"),
        key("12\\1\\2\\30\\40"),
        key("13\\Lesion, 3 mm\\5\\6\\50\\60"),
        key("14\\12.0°\\1\\2\\3\\4\\5\\6\\7\\8\\9\\10\\11\\12\\13\\14\\15\\16\\17\\18\\19\\20"),
        QStringLiteral("1.2.3\\18\\100\\0.625\\0.5"),
        QStringLiteral("1.2.3\\26\\100\\0.625\\0.5"),
        key("20\\12>-5>40>3.5>120.0\\4\\1\\1\\9\\1\\9\\9\\1\\9"),
        key("21\\87.5%12.3/10.8\\1\\2\\3\\4\\5\\6\\7\\8\\0\\0\\87.5%12.3/10.8"),
        key("23\\87.5%12.3/10.8\\1\\2\\3\\4\\5\\6\\7\\8\\9\\10\\90.0°"),
        key("23\\10.8mm\\1\\2\\3\\4\\5\\6\\7\\8\\9\\10\\90.0°\\P2L"),
        key("24\\60.0°\\1\\2\\3\\4\\5\\6\\3\\4\\3\\4"),
        key("5\\12.3mm\\18\\20\\30\\40\\12.5\\OldPR"),
    };
    for (const QString& text : texts) {
        const auto entry = ReadEntry(text);
        ASSERT_TRUE(entry) << text.toStdString();
        EXPECT_EQ(WriteEntry(*entry), text);
    }
}

TEST(MeasurementText, AnnotationsHoldAnyText) {
    for (const char* text :
         {"a\\b", "3/4 <<esc>> x", "two\nlines", "Опухоль", "{{65/}}", "Größe 3 µm", "日本"}) {
        MeasurementEntry entry;
        entry.sopUid = "1.2.3";
        entry.frame = 1;
        entry.kind = Measurement::Annotation;
        entry.text = QString::fromUtf8(text);
        entry.points = {{1, 2}, {3, 4}};
        const QString stored = WriteEntry(entry);
        // Six separators stand between uid with frame, kind, text and four coordinates. A
        // backslash left bare in the annotation would add a seventh and shift the coordinates.
        EXPECT_EQ(stored.count('\\'), 6) << text;
        EXPECT_FALSE(stored.contains("<<")) << text;
        const auto read = ReadEntry(stored);
        ASSERT_TRUE(read) << text;
        EXPECT_EQ(read->text, entry.text);
    }
}

TEST(MeasurementText, ReadsWhatOlderProgramsWrote) {
    // The mark for old entries may stand before the uid, and numbers may have a decimal comma:
    // 12,3 is read as 12.3.
    const auto marked = ReadEntry("\\OldPR1.2.3#1\\5\\12,3mm\\1\\2\\3\\4\\12,3");
    ASSERT_TRUE(marked);
    EXPECT_TRUE(marked->old);
    EXPECT_EQ(marked->sopUid, "1.2.3");
    EXPECT_DOUBLE_EQ(marked->length, 12.3);
    // Here the mark stands between the part number and NOR, and must not keep either from being
    // read.
    const auto field = ReadEntry("1.2.3#1\\17\\\\\\\\1\\2\\3\\4\\1\\OldPR\\NOR");
    ASSERT_TRUE(field);
    EXPECT_TRUE(field->old);
    EXPECT_EQ(field->norbergPart, 1);
}

TEST(MeasurementText, LeavesDamagedEntriesOut) {
    // Kind 20 states its number of points before the coordinates. A count of 999999999 or -1 with
    // two points behind it must be refused, as must a spacing of zero or nan.
    for (const char* text :
         {"", "5", "1.2.3#1\\5\\x", "1.2.3#1\\5\\12.3mm\\1\\2\\3", "1.2.3#1\\5\\12.3mm\\a\\2\\3\\4\\1",
          "1.2.3#1\\5\\12.3mm\\1\\2\\3\\1e300\\1", "#1\\5\\12.3mm\\1\\2\\3\\4\\1",
          "1.2.3#x\\5\\12.3mm\\1\\2\\3\\4\\1", "1.2.3#1\\7\\12.3mm\\1\\2\\3\\4\\1",
          "1.2.3#1\\20\\1>1>1>1>1\\999999999\\1\\1\\2\\2", "1.2.3#1\\20\\1>1>1>1>1\\-1\\1\\1\\2\\2",
          "1.2.3\\18\\100\\0\\0.5", "1.2.3\\18\\100\\nan\\0.5", "1.2.3\\18\\100\\1\\x\\NOR"})
        EXPECT_FALSE(ReadEntry(text)) << text;
}

}  // namespace
