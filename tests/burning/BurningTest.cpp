/*
 * Checks three translations against known answers: a write step to a percentage, an error code to
 * a text, and a disc profile to a media type with its name and rewritability. The first two call
 * plain functions with made-up values. The last puts one disc after another into a recorder from
 * FileRecorders and asks a new Medium each time.
 */
#include <gtest/gtest.h>

#include "burning/Errors.h"
#include "burning/Master.h"
#include "burning/Medium.h"
#include "burning/Writer.h"
#include "support/FileRecorders.h"

using namespace Burning;

TEST(BurningTest, countsPercentWhileDataAreWrittenOnly) {
    struct Case {
        WriteStatus::Stage stage;
        int startLba, lastWrittenLba, sectorCount, percent;
    };
    // Sectors count from the start: (350 - 100) / 1000 gives 25 %. A count of 0 gives 0 instead of
    // a division by zero. Outside Writing the sectors are ignored: 0 before it, 100 after it.
    for (const Case& known : {Case{WriteStatus::Writing, 0, 250, 1000, 25},
                              {WriteStatus::Writing, 100, 350, 1000, 25},
                              {WriteStatus::Writing, 0, 0, 1000, 0},
                              {WriteStatus::Writing, 0, 250, 0, 0},
                              {WriteStatus::Calibrating, 0, 250, 1000, 0},
                              {WriteStatus::Finalising, 0, 250, 1000, 100},
                              {WriteStatus::Verifying, 0, 250, 1000, 100},
                              {WriteStatus::Finished, 0, 0, 0, 100}}) {
        disc::WriteStep step;
        step.startLba = known.startLba;
        step.lastWrittenLba = known.lastWrittenLba;
        step.sectorCount = known.sectorCount;
        WriteStatus status(0, step);
        // Set after construction, so that the row decides the stage whatever the constructor
        // chose.
        status.stage = known.stage;
        EXPECT_EQ(percentOf(status), known.percent) << known.stage << " " << known.lastWrittenLba;
    }
}

TEST(BurningTest, errorsEndWithTheirCode) {
    // A code without a text of its own still gets one, with the code padded to eight hex digits.
    EXPECT_EQ(errorDescription(5), "Unknown error (Code: 0x00000005)");
    EXPECT_EQ(errorDescription(disc::noMedium), "There is no disc in the recorder. (Code: 0xc0aa1001)");
}

TEST(BurningTest, knowsTheKindsOfDiscs) {
    struct Case {
        int profile, type;
        const char* name;
        bool isRewritable;
    };
    FileRecorders recorders;
    // Profiles 0x13 and 0x14 share one type, DVD-RAM counts as not rewritable, and a profile that
    // is not known falls back to 19.
    for (const Case& known : {Case{0x08, 0, "CD-ROM", false},
                              {0x09, 1, "CDR", false},
                              {0x0A, 2, "CDRW", true},
                              {0x12, 4, "DVD-RAM", false},
                              {0x13, 10, "DVD-RW", true},
                              {0x14, 10, "DVD-RW", true},
                              {0x1A, 6, "DVD+RW", true},
                              {0x2A, 8, "DVD+RW DL", true},
                              {0x41, 17, "BDR", false},
                              {0x43, 18, "BDRE", true},
                              {0x51, 15, "HD DVDR", false},
                              {0x99, 19, "Unknown", false}}) {
        recorders.insert(known.profile);
        // The temporary Master lives until the end of this line, so the Medium must keep what it
        // needs.
        const Medium medium(*Master().recorderAt(0));
        EXPECT_EQ(int(medium.mediaType()), known.type) << known.profile;
        EXPECT_STREQ(mediaTypeName(medium.mediaType()), known.name);
        EXPECT_EQ(medium.isRewritable(), known.isRewritable) << known.name;
    }
}
