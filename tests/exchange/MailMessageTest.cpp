// Mails as files: what is written comes back, and a hostile one stays in its folder.
#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>

#include "core/Error.h"
#include "core/Files.h"
#include "exchange/mail/MailMessage.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"

namespace {

QStringList filesBelow(const QString& folder) {
    QStringList files;
    QDirIterator all(folder, QDir::Files | QDir::Hidden | QDir::System, QDirIterator::Subdirectories);
    while (all.hasNext()) files << QDir(folder).relativeFilePath(all.next());
    files.sort();
    return files;
}

// A part with this name, as a foreign program would write it.
QByteArray part(const QByteArray& name, const QByteArray& type = "application/octet-stream") {
    return "--x\r\nContent-Type: " + type + "; name=\"" + name +
           "\"\r\nContent-Transfer-Encoding: base64\r\nContent-Disposition: attachment; filename=\"" + name +
           "\"\r\n\r\n" + QByteArray("content").toBase64() + "\r\n";
}

}  // namespace

TEST(MailMessage, ComesBackAsItWasWritten) {
    const TestInstallation installation;
    QByteArray bytes(300000, '\0');
    for (int i = 0; i < bytes.size(); ++i) bytes[i] = char(i * 7 % 251);
    WriteFile(installation.path("1.2.3.dcm"), bytes);
    WriteFile(installation.path("DICOM-MAIL.1_3"), bytes.left(5));
    WriteFile(installation.path("picture.JPG"), "jpeg");
    const QString text = "Sehr geehrte Kollegin,\n.\n\nviele Grüße " + QString(2000, 'x') + "\n";
    WriteMail({.from = {"Röntgen Nord", "x@north.example"},
               .to = {{"Berg, Thomas", "t@harbour.example"}, {"", "b@lakeside.example"}},
               .subject = "Knie – Übersicht " + QString(200, 'y'),
               .text = text,
               .files = {installation.path("1.2.3.dcm"), installation.path("DICOM-MAIL.1_3"),
                         installation.path("picture.JPG")}},
              installation.path("mail.eml"));

    const QByteArray written = contentOf(installation.path("mail.eml"));
    for (const QByteArray& line : written.split('\n')) {
        ASSERT_TRUE(line.isEmpty() || line.endsWith('\r')) << line.constData();
        ASSERT_LE(line.size(), 999) << "longer lines are cut on the way";
    }
    const ReceivedMail mail = ReadMail(installation.path("mail.eml"), installation.path("in/"));
    EXPECT_EQ(mail.subject, "Knie – Übersicht " + QString(200, 'y'));
    EXPECT_EQ(ReadMailAddresses(mail.from), (QList<MailAddress>{{"Röntgen Nord", "x@north.example"}}));
    EXPECT_EQ(ReadMailAddresses(mail.to),
              (QList<MailAddress>{{"Berg, Thomas", "t@harbour.example"}, {"", "b@lakeside.example"}}));
    EXPECT_LT(qAbs(mail.date.secsTo(QDateTime::currentDateTime())), 60);
    EXPECT_EQ(QString(mail.text).remove('\r'), text);
    EXPECT_FALSE(mail.isHtml);
    EXPECT_EQ(filesBelow(installation.path("in")), QStringList({"1.2.3.dcm", "DICOM-MAIL.1_3"}));
    EXPECT_EQ(contentOf(installation.path("in/1.2.3.dcm")), bytes);
    EXPECT_EQ(ReadMailHead(written.left(written.indexOf("\r\n\r\n"))).subject, mail.subject);
}

TEST(MailMessage, HostileNamesStayInTheFolder) {
    const TestInstallation installation;
    const QByteArray absolute = QFile::encodeName(installation.path("absolute"));
    QByteArray mail = "Subject: x\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n";
    for (const QByteArray& name :
         QByteArrayList{"../../up", "..\\\\back", absolute, "..", ".", "", "same.zip", "same.zip",
                        "new\tline", "sub/dir/deep.dcm", "=?utf-8?q?..=2F..=2Fcoded?="})
        mail += part(name);
    WriteFile(installation.path("mail.eml"), mail + "--x--\r\n");
    // A link that lies there already is not written through.
    QDir().mkpath(installation.path("in"));
    QFile::link(installation.path("elsewhere"), installation.path("in/same.zip"));

    const ReceivedMail read = ReadMail(installation.path("mail.eml"), installation.path("in/"));
    EXPECT_EQ(read.attachments.size(), 11);
    for (const QString& file : read.attachments) {
        EXPECT_EQ(QFileInfo(file).path(), installation.path("in")) << file.toStdString();
        EXPECT_EQ(contentOf(file), "content") << file.toStdString();
    }
    QStringList outside = filesBelow(installation.path());
    outside.removeIf([](const QString& file) { return file.startsWith("in/"); });
    EXPECT_EQ(outside, QStringList("mail.eml"));
}

TEST(MailMessage, TextIsFoundWhereverItStands) {
    const TestInstallation installation;
    const auto read = [&](const QByteArray& mail) {
        WriteFile(installation.path("mail.eml"), mail);
        return ReadMail(installation.path("mail.eml"), installation.path("in/"));
    };
    const ReceivedMail nested = read(
        "Subject: x\r\nContent-Type: multipart/mixed; boundary=a\r\n\r\n"
        "--a\r\nContent-Type: multipart/related; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: multipart/alternative; boundary=c\r\n\r\n"
        "--c\r\nContent-Type: text/plain\r\n\r\nplain\r\n--c\r\nContent-Type: "
        "text/html\r\n\r\n<b>rich</b>\r\n"
        "--c\r\nContent-Type: text/calendar\r\n\r\nBEGIN:VCALENDAR\r\n--c--\r\n"
        "--b\r\nContent-Type: image/png; name=logo.png\r\nContent-ID: <logo>\r\n\r\npng\r\n--b--\r\n"
        "--a\r\nContent-Type: image/jpeg\r\nContent-ID: <f_1>\r\n"
        "Content-Disposition: attachment; filename=knee.jpg\r\n\r\njpg\r\n"
        "--a\r\nContent-Type: text/plain\r\n\r\nnote of a mailing list\r\n--a--\r\n");
    EXPECT_TRUE(nested.isHtml);
    EXPECT_TRUE(nested.text.startsWith("<b>rich</b>") && nested.text.contains("note of a mailing list"))
        << nested.text.toStdString();
    EXPECT_FALSE(nested.text.contains("plain"));
    EXPECT_EQ(nested.inside.value("logo"), "png");
    EXPECT_EQ(nested.notSaved, QStringList("knee.jpg"));

    const ReceivedMail forwarded = read(
        "Subject: Fwd\r\nContent-Type: multipart/mixed; boundary=a\r\n\r\n"
        "--a\r\nContent-Type: text/plain\r\n\r\nLeft knee: CRP < 5\r\n"
        "--a\r\nContent-Type: message/rfc822\r\n\r\nSubject: x\r\n"
        "Content-Type: multipart/alternative; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: text/plain\r\n\r\nplain\r\n"
        "--b\r\nContent-Type: text/html\r\n\r\n<b>rich</b>\r\n--b--\r\n--a--\r\n");
    EXPECT_TRUE(forwarded.text.contains("Left knee: CRP &lt; 5")) << "the covering letter";
    EXPECT_TRUE(forwarded.text.contains("<b>rich</b>") && !forwarded.text.contains("plain"))
        << forwarded.text.toStdString();

    EXPECT_TRUE(
        read("Content-Type: text/calendar\r\n\r\nSUMMARY:Tumour board\r\n").text.contains("Tumour board"))
        << "an appointment without a letter";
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
        EXPECT_EQ(empty.text.trimmed(), "Left knee") << "beside a page without a word: " << page.constData();
    }
    for (const QByteArray start :
         {"", "<title/>", "<title>Mail</head>", "<style type='text/css' />", "<xml/>"})
        EXPECT_TRUE(
            read("Content-Type: text/html\r\n\r\n" + start + "<p>< 5 mm</p>\r\n").text.contains("5 mm"))
            << start.constData();

    // Whatever it says of itself.
    for (const QByteArray set :
         {"; charset=iso-8859-1", "; charset=utf-8", "; charset=us-ascii", "; charset=x-unknown", ""}) {
        const ReceivedMail latin = read("Content-Type: text/plain" + set +
                                        "\r\n\r\nGr\xFC\xDF"
                                        "e\r\n");
        EXPECT_EQ(latin.text.trimmed(), "Grüße") << set.constData();
        EXPECT_FALSE(latin.date.isValid());
    }
    EXPECT_EQ(read("Content-Type: text/plain; charset=windows-1250\r\n\r\n\x8A\r\n").text.trimmed(), "Š");
    EXPECT_EQ(read("Content-Type: text/plain; charset=UTF-8\r\n\r\nGrüße\r\n").text.trimmed(), "Grüße");

    const ReceivedMail crowded =
        read("To: \"" + QByteArray(1 << 20, 'x') + "\" <x@north.example>\r\n\r\nx\r\n");
    EXPECT_LE(crowded.to.size(), 10'000) << "the window would measure it all";

    QByteArray deep = "Subject: x\r\n";
    for (int i = 0; i < 20000; ++i) {
        const QByteArray boundary = 'b' + QByteArray::number(i);
        deep += "Content-Type: multipart/mixed; boundary=" + boundary + "\r\n\r\n--" + boundary + "\r\n";
    }
    EXPECT_EQ(read(deep).attachments, QStringList()) << "nested to exhaust the stack";
    EXPECT_THROW(ReadMail(installation.path("absent"), installation.path("in/")), Error);
}
