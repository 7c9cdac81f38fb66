// The recipients of a mail, and how its parts are put together again.
#include <gtest/gtest.h>

#include "exchange/mail/MailAddresses.h"
#include "exchange/mail/StudyMail.h"

// Commas, semicolons and spaces all separate addresses, but not within quotes. A name in front of
// angle brackets applies to each address inside them, and a doubled quote within a quoted name
// stands for one.
TEST(MailAddresses, ListsAreReadAsPeopleTypeThem) {
    struct {
        const char* text;
        QList<MailAddress> expected;
    } const cases[] = {
        {"a@b.example", {{"", "a@b.example"}}},
        {"\"Berg, Thomas\" <t.berg@harbour.example>", {{"Berg, Thomas", "t.berg@harbour.example"}}},
        {"a@b.example; c@d.example,e@f.example g@h.example",
         {{"", "a@b.example"}, {"", "c@d.example"}, {"", "e@f.example"}, {"", "g@h.example"}}},
        {"Thomas Berg <t@b.example>, a@b.example", {{"Thomas Berg", "t@b.example"}, {"", "a@b.example"}}},
        {"\"Tumour board\" <a@b.example; c@d.example>",
         {{"Tumour board", "a@b.example"}, {"Tumour board", "c@d.example"}}},
        {"\"The \"\"old\"\" one\" <a@b.example>", {{"The \"old\" one", "a@b.example"}}},
        {"\"a b\"@c.example", {{"", "\"a b\"@c.example"}}},
        {"", {}},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(ReadMailAddresses(text), expected) << text;
    // Reading does not reject anything by itself; validity is a second step, and one bad entry
    // spoils the whole list.
    for (const char* text : {"nobody", "a@b.example, nobody", "<>", "nobody <>", "a@b.example <"})
        EXPECT_FALSE(AreValidAddresses(ReadMailAddresses(text))) << text;
    // Formatting and reading must be inverse, even for a name with a comma and quotes.
    for (const MailAddress& one : {MailAddress{"Berg, \"T\"", "t@b.example"}, MailAddress{"", "t@b.example"}})
        EXPECT_EQ(ReadMailAddresses(FormatAddress(one.name, one.address)), QList{one});
}

TEST(MailAddresses, OnlyWholeAddressesAreValid) {
    for (const char* good :
         {"a@b.example", "first.last@sub.domain.example", "a+b=c@b-c.example", "\"a b\"@c.example",
          "\"a\\\"b\"@c.example", "info@3d-lab.example", "a@1.example"})
        EXPECT_TRUE(IsValidEmailAddress(good)) << good;
    // Nothing is trimmed, so a trailing space is an error. A line break is refused even inside
    // quotes, because it would end the header line of a mail.
    for (const char* bad :
         {"", "a", "a@b", "@b.example", "a@", "a@b.", "a@b.example-", "a@.example", "a..b@c.example",
          ".a@b.example", "a b@c.example", "a@b.example ", "a@b.exa_mple", "\"a\n\"@b.example"})
        EXPECT_FALSE(IsValidEmailAddress(bad)) << bad;
}

TEST(StudyMail, PartsAreKnownByTheirSubject) {
    const MailPart second{2, 13, NewMailId()};
    // The title carries a marker of its own, which must not be mistaken for the real one.
    const QString subject = SubjectOf(second, "Knee <PART9:9>");
    for (const char* around : {"", "Fwd: ", "Re: 5: [EXTERN] "}) {
        const MailPart read = ReadMailPart(around + subject);
        EXPECT_EQ(read.number, 2) << around;
        EXPECT_EQ(read.count, 13) << around;
        EXPECT_EQ(read.id, second.id) << around;
    }
    // A mail in one part keeps its plain subject.
    EXPECT_EQ(SubjectOf({1, 1, "abcde"}, "Knee"), "Knee");
    // Numbers without an id do not make a part.
    EXPECT_FALSE(ReadMailPart("Knee <PART2:3>").IsPart());
}

TEST(StudyMail, PartsStayBelowTheLimit) {
    // Of 10485760 bytes about 72 percent remain for the part. The fixed value also keeps the loop
    // below from passing with sizes that are needlessly small.
    EXPECT_EQ(GetPartSize(10 << 20), 7570946);
    for (int megabytes = 1; megabytes <= 100; ++megabytes) {
        const qint64 limit = qint64(megabytes) << 20;
        EXPECT_LE(EstimateMailSize(GetPartSize(limit)), limit) << megabytes;
    }
}
