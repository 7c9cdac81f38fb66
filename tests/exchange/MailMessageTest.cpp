// Writing and reading mails as files. A hostile mail must not write outside its folder.
#include <gtest/gtest.h>

#include <QBuffer>
#include <QDir>
#include <QDirIterator>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Workers.h"
#include "exchange/mail/MailMessage.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

namespace {

// Hidden and system entries are listed too. On Unix the latter include links that lead nowhere, so
// a stray file or link cannot escape notice. Sorting makes the result independent of the order in
// the directory.
QStringList filesBelow(const QString& folder) {
    QStringList files;
    QDirIterator all(folder, QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
    while (all.hasNext()) files << QDir(folder).relativeFilePath(all.next());
    files.sort();
    return files;
}

// A part with this name, as a foreign program would write it.
QByteArray part(const QByteArray& name, const QByteArray& type = "application/octet-stream") {
    // The name goes unescaped into both the type and the disposition. The boundary is x
    // throughout, and the closing "--x--" is left to the caller, so parts can simply be strung
    // together.
    return "--x\r\nContent-Type: " + type + "; name=\"" + name +
           "\"\r\nContent-Transfer-Encoding: base64\r\nContent-Disposition: attachment; filename=\"" + name +
           "\"\r\n\r\n" + QByteArray("content").toBase64() + "\r\n";
}

// Joins the pieces and drops their look and pictures. Line separators (U+2028) become '\n', so
// expectations can be written as ordinary strings, but a line break and a paragraph can no longer
// be told apart.
QString textOf(const Letter& letter) {
    QString text;
    for (const LetterPart& part : letter) text += part.text;
    return text.replace(QChar::LineSeparator, '\n');
}

}  // namespace

TEST(MailMessage, ComesBackAsItWasWritten) {
    const TestInstallation installation;
    // The pattern runs through the values 0 to 250 and repeats after 251 bytes: i = 35 gives 245,
    // i = 36 gives 252 % 251 = 1. It contains zero, CR and LF, and a lost or shifted piece changes
    // the comparison below.
    QByteArray bytes(300000, '\0');
    for (int i = 0; i < bytes.size(); ++i) bytes[i] = char(i * 7 % 251);
    WriteFile(installation.path("1.2.3.dcm"), bytes);
    WriteFile(installation.path("DICOM-MAIL.1_3"), bytes.left(5));
    WriteFile(installation.path("picture.JPG"), "jpeg");
    // The text holds what tends to get lost on the way: a line with a single dot, which ends a
    // mail in SMTP, two spaces in a row, umlauts, characters that look like HTML though the text
    // is plain, and a run of 2000 letters that does not fit into one line of a mail.
    const QString text = "Sehr geehrte Kollegin,\n.\n\nviele  Grüße &amp; <b> " + QString(2000, 'x');
    WriteMail({.from = {"Röntgen Nord", "x@north.example"},
               .to = {{"Berg, Thomas", "t@harbour.example"}, {"", "b@lakeside.example"}},
               .subject = "Knie – Übersicht " + QString(200, 'y'),
               .text = text,
               .files = {installation.path("1.2.3.dcm"), installation.path("DICOM-MAIL.1_3"),
                         installation.path("picture.JPG")}},
              installation.path("mail.eml"));

    const QByteArray written = contentOf(installation.path("mail.eml"));
    for (const QByteArray& line : written.split('\n')) {
        // Splitting at '\n' leaves the '\r' at the end of each line, so a bare line feed is
        // noticed. The piece after the last line end is empty.
        ASSERT_TRUE(line.isEmpty() || line.endsWith('\r')) << line.constData();
        // A mail line may have 998 characters before its line end. With the '\r' that is still
        // attached this makes 999.
        ASSERT_LE(line.size(), 999) << "longer lines are cut on the way";
    }
    const ReceivedMail mail = ReadMail(installation.path("mail.eml"), installation.path("in/"));
    EXPECT_EQ(mail.subject, "Knie – Übersicht " + QString(200, 'y'));
    EXPECT_EQ(ReadMailAddresses(mail.from), (QList<MailAddress>{{"Röntgen Nord", "x@north.example"}}));
    // The comma within the quoted name must not split one recipient into two, and an address
    // without a name keeps an empty one.
    EXPECT_EQ(ReadMailAddresses(mail.to),
              (QList<MailAddress>{{"Berg, Thomas", "t@harbour.example"}, {"", "b@lakeside.example"}}));
    EXPECT_LT(qAbs(mail.date.secsTo(QDateTime::currentDateTime())), 60);
    EXPECT_EQ(textOf(mail.letter), text);
    // Three files were sent, but the picture is not among those written to the folder.
    EXPECT_EQ(filesBelow(installation.path("in")), QStringList({"1.2.3.dcm", "DICOM-MAIL.1_3"}));
    EXPECT_EQ(contentOf(installation.path("in/1.2.3.dcm")), bytes);
    // The head is passed without the empty line that ends it, and must still give the same decoded
    // subject as the whole mail.
    EXPECT_EQ(ReadMailHead(written.left(written.indexOf("\r\n\r\n"))).subject, mail.subject);
}

TEST(MailMessage, HostileNamesStayInTheFolder) {
    const TestInstallation installation;
    // The absolute path lies within the test's own folder, so a file written there would be found
    // by the listing at the end.
    const QByteArray absolute = QFile::encodeName(installation.path("absolute"));
    QByteArray mail = "Subject: x\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n";
    // The eleven names try parent folders with both kinds of slashes, an absolute path, names that
    // are no file names, a repeated name, a control character, subfolders, and an encoded word
    // that becomes "../../coded" only after decoding. Checking a name before it is decoded would
    // miss the last one.
    for (const QByteArray& name :
         QByteArrayList{"../../up", "..\\\\back", absolute, "..", ".", "", "same.zip", "same.zip",
                        "new\tline", "sub/dir/deep.dcm", "=?utf-8?q?..=2F..=2Fcoded?="})
        mail += part(name);
    WriteFile(installation.path("mail.eml"), mail + "--x--\r\n");
    // A link in the target folder must not lead the new file elsewhere.
    QDir().mkpath(installation.path("in"));
    // The link's target does not exist, so a mere test for existence reports that the name is
    // free. Writing through the link would create "elsewhere" outside the folder.
    QFile::link(installation.path("elsewhere"), installation.path("in/same.zip"));

    const ReceivedMail read = ReadMail(installation.path("mail.eml"), installation.path("in/"));
    // No part may be dropped for its name: all eleven are saved, also the nameless one and both
    // called same.zip.
    EXPECT_EQ(read.attachments.size(), 11);
    for (const QString& file : read.attachments) {
        // The path must be the folder itself, so "sub/dir/deep.dcm" may not create subfolders
        // either.
        EXPECT_EQ(QFileInfo(file).path(), installation.path("in")) << file.toStdString();
        EXPECT_EQ(contentOf(file), "content") << file.toStdString();
    }
    QStringList outside = filesBelow(installation.path());
    outside.removeIf([](const QString& file) { return file.startsWith("in/"); });
    EXPECT_EQ(outside, QStringList("mail.eml"));
}

TEST(MailMessage, AddressesMayBeNestedAsDeepAsServersLetThem) {
    // "a:" opens a group of addresses, so this header nests 500,000 groups without closing one.
    // Reading them by plain recursion would need as many stack frames.
    const QByteArray head = "Subject: x\r\nTo: " + QByteArray("a:").repeated(500'000) + "\r\n\r\n";
    QString subject;
    // The head is read on a worker thread, so it is that thread's stack which has to suffice. The
    // result is written through a reference and may be looked at only after waitForDone.
    Workers().start([&] { subject = ReadMailHead(head).subject; });
    Workers().waitForDone();
    EXPECT_EQ(subject, "x");
}

TEST(MailMessage, TextIsFoundWhereverItStands) {
    const TestInstallation installation;
    // Each call overwrites the same mail file and reads into the same folder.
    const auto read = [&](const QByteArray& mail) {
        WriteFile(installation.path("mail.eml"), mail);
        return ReadMail(installation.path("mail.eml"), installation.path("in/"));
    };
    QBuffer photo;
    // With one bit per pixel the large picture takes only about 1.5 MB in memory. Its pixels are
    // not set, since just the size matters below.
    ASSERT_TRUE(photo.open(QIODevice::WriteOnly) &&
                QImage(4000, 3000, QImage::Format_Mono).save(&photo, "png"));
    // The letter lies three levels deep: mixed holds related, which holds alternative. Of the
    // alternatives the HTML page is wanted, although a calendar entry comes after it. The picture
    // is referred to as logo%40x, while its header says logo@x.
    const ReceivedMail nested = read(
        "Subject: x\r\nContent-Type: multipart/mixed; boundary=a\r\n\r\n"
        "--a\r\nContent-Type: multipart/related; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: multipart/alternative; boundary=c\r\n\r\n"
        "--c\r\nContent-Type: text/plain\r\n\r\nplain\r\n--c\r\nContent-Type: "
        "text/html\r\n\r\n<b>rich</b><img src='cid:logo%40x'>\r\n"
        "--c\r\nContent-Type: text/calendar\r\n\r\nBEGIN:VCALENDAR\r\n--c--\r\n"
        "--b\r\nContent-ID: <drawing>\r\nContent-Type: image/png\r\n\r\n<svg width='9' height='9'/>\r\n"
        "--b\r\nContent-Type: image/png; name=logo.png\r\nContent-ID: <logo@x>\r\nContent-Transfer-Encoding: "
        "base64\r\n\r\n" +
        photo.data().toBase64() +
        "\r\n--b--\r\n"
        "--a\r\nContent-Type: image/jpeg\r\nContent-ID: <f_1>\r\n"
        "Content-Disposition: attachment; filename=knee.jpg\r\n\r\njpg\r\n"
        "--a\r\nContent-Type: text/plain\r\n\r\nnote of a mailing list\r\n--a--\r\n");
    EXPECT_EQ(textOf(nested.letter), "rich\nnote of a mailing list");
    EXPECT_EQ(nested.letter.value(1).picture, "logo@x");
    // 4000 x 3000 is reduced by the factor 0.22 to 880 x 660, which keeps the proportions.
    EXPECT_EQ(nested.inside.value("logo@x").size(), QSize(880, 660)) << "as large as the window needs it";
    EXPECT_TRUE(nested.inside.value("drawing").isNull()) << "it could name files";
    EXPECT_EQ(nested.notSaved, QStringList("knee.jpg"));

    // The forwarded mail brings its own header and alternatives, whose HTML is chosen as in an
    // outer mail. In the plain part "<" is an ordinary character and has to survive.
    const ReceivedMail forwarded = read(
        "Subject: Fwd\r\nContent-Type: multipart/mixed; boundary=a\r\n\r\n"
        "--a\r\nContent-Type: text/plain\r\n\r\nLeft knee: CRP < 5\r\n"
        "--a\r\nContent-Type: message/rfc822\r\n\r\nSubject: x\r\n"
        "Content-Type: multipart/alternative; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: text/plain\r\n\r\nplain\r\n"
        "--b\r\nContent-Type: text/html\r\n\r\n<b>rich</b>\r\n--b--\r\n--a--\r\n");
    EXPECT_EQ(textOf(forwarded.letter), "Left knee: CRP < 5\nrich");

    EXPECT_EQ(textOf(read("Content-Type: text/calendar\r\n\r\nSUMMARY:Tumour board\r\n").letter),
              "SUMMARY:Tumour board")
        << "an appointment without a letter";
    // These pages show nothing but blanks: styles, a title, several spellings of the no-break
    // space, a zero-width space, and settings in XML whose "Normal" and "96" are not words of the
    // letter. The plain alternative must then be taken.
    for (const QByteArray page :
         {"<html><style>p { margin: 0 }</style><p>&nbsp;</p></html>", "<head><title>Mail</title></head><p>",
          "<p>&#160;&#xA0; &#8203;\xC2\xA0</p>",
          "<!--[if gte mso 9]><xml><w:View>Normal</w:View></xml><![endif]--><p "
          "class=MsoNormal><o:p>&nbsp;</o:p>",
          "<xml><o:Pixels>96</o:Pixels></xml><br>"}) {
        const ReceivedMail empty = read(
            "Content-Type: multipart/alternative; boundary=a\r\n\r\n--a\r\n\r\nLeft knee\r\n"
            "--a\r\nContent-Type: text/html; charset=utf-8\r\n\r\n" +
            page + "\r\n--a--\r\n");
        EXPECT_EQ(textOf(empty.letter), "Left knee") << "beside a page without a word: " << page.constData();
    }

    // A Latin text is read whatever character set its mail names.
    for (const QByteArray set :
         {"; charset=iso-8859-1", "; charset=utf-8", "; charset=us-ascii", "; charset=x-unknown", ""}) {
        // FC and DF are ü and ß in Latin-1 and no valid UTF-8. The literal is split because the
        // "e" would otherwise count as another digit of \xDF.
        const ReceivedMail latin = read("Content-Type: text/plain" + set +
                                        "\r\n\r\nGr\xFC\xDF"
                                        "e\r\n");
        EXPECT_EQ(textOf(latin.letter), "Grüße") << set.constData();
        EXPECT_FALSE(latin.date.isValid());
    }
    // In ISO-8859-1 this byte is a control character, so treating everything as Latin-1 would fail
    // here.
    EXPECT_EQ(textOf(read("Content-Type: text/plain; charset=windows-1250\r\n\r\n\x8A\r\n").letter), "Š");
    EXPECT_EQ(textOf(read("Content-Type: text/plain; charset=UTF-8\r\n\r\nGrüße\r\n").letter), "Grüße");

    const ReceivedMail crowded =
        read("To: \"" + QByteArray(1 << 20, 'x') + "\" <x@north.example>\r\n\r\nx\r\n");
    EXPECT_LE(crowded.to.size(), 10'000) << "the window would measure it all";

    QByteArray deep = "Subject: x\r\n";
    // Each level opens a multipart with a boundary of its own and none is closed. Reading has to
    // end normally, without attachments.
    for (int i = 0; i < 20000; ++i) {
        const QByteArray boundary = 'b' + QByteArray::number(i);
        deep += "Content-Type: multipart/mixed; boundary=" + boundary + "\r\n\r\n--" + boundary + "\r\n";
    }
    EXPECT_EQ(read(deep).attachments, QStringList()) << "nested to exhaust the stack";
    EXPECT_THROW(ReadMail(installation.path("absent"), installation.path("in/")), Error);
}

// Pages as Outlook, Apple Mail, Gmail and Thunderbird write them, and pages with faulty HTML.
TEST(Letter, HasWhatPeopleReadOnThePage) {
    // Each pair holds a page and its expected text. Cells are joined by " | ", numbering starts
    // where the list says, an inner list is indented by four spaces, and quotations get "> ".
    // Entities are decoded once, so "&amp;lt;" ends as "&lt;", while unknown or unfinished ones
    // stay as they are.
    const std::pair<const char*, const char*> pages[] = {
        {R"(<!--[if gte mso 9]><xml><o:x>96</o:x></xml><![endif]--><style><!-- p {margin:0} --></style>
            <p class=MsoNormal>Liebe Frau Berg,<o:p></o:p></p><p class=MsoNormal><o:p>&nbsp;</o:p></p>
            <table><tr><td></td><td>Mo<td>Di<tr><td><p>Hb</p></td> <td><p>&nbsp;</p></td><td><p>12</p></td></tr>
            <tr><td><p>CRP</p></td><td>&lt; 5</td><td></td></tr></table>
            <ol start="3"><li class=MsoNormal>MRT</li><li>Labor</li></ol>)",
         "Liebe Frau Berg,\n | Mo | Di\nHb |  | 12\nCRP | < 5 |\n3. MRT\n4. Labor"},
        {R"(Dear Anna,<div><br></div><ul class="MailOutline"><li>a cyst</li><ul><li>of 4&nbsp;mm</li></ul></ul>)",
         "Dear Anna,\n\n• a cyst\n    • of 4 mm"},
        {R"(<div dir="ltr">Yes.<br>Thomas</div><br><div class="gmail_quote"><div>Anna &lt;<a href="mailto:
            a@west.example">a@west.example</a>&gt; wrote:<br></div><blockquote><div>Left?</div></blockquote>)",
         "Yes.\nThomas\n\nAnna <a@west.example> wrote:\n> Left?"},
        {"<p>One\n  line.<br>\n  </p>\n  <blockquote type=\"cite\"><pre wrap=\"\">CRP   5\n Hb  "
         "12\n</pre></blockquote>",
         "One line.\n> CRP   5\n>  Hb  12"},
        {"R&D, &foo; &#8364;&#x20ac;&#128; &ge; 5 < 6 <7 &auml &amp;lt;",
         "R&D, &foo; €€€ ≥ 5 < 6 <7 &auml &lt;"},
        {R"(<p title="a > b" it's><title>Mail</head>A<!-- > <b> --><!--[if !mso]><!-->B<!--<![endif]-->
            <script>"<p>"</script><style/>C <i <u>D<b>E)",
         "AB C DE"}};
    for (const auto& [page, text] : pages)
        EXPECT_EQ(textOf(ReadPage(page)).replace(QChar::Nbsp, ' '), text) << page;
    // The text is taken directly, because textOf would turn a line separator into '\n' and hide
    // the difference.
    EXPECT_EQ(ReadPage("<p>A<br>\n</p><p>B").value(0).text, "A\nB") << "a paragraph, not a line";

    const Letter letter = ReadPage("10<sup>9</sup> <s>left</s><a href='https://x.example/?a&amp;b'>here");
    // The pieces are "10", "9", " ", "left" and "here". The indexes below rely on that, hence the
    // assertion.
    ASSERT_EQ(letter.size(), 5);
    EXPECT_EQ(letter[1].look.verticalAlignment(), QTextCharFormat::AlignSuperScript);
    EXPECT_TRUE(letter[3].look.fontStrikeOut());
    EXPECT_EQ(letter[4].look.anchorHref(), "https://x.example/?a&b");
}
