// Built without Qt's keywords: "signals" is a name in GMime's headers.
#include "exchange/mail/MailMessage.h"

#include <fcntl.h>
#include <gmime/gmime.h>

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QStringDecoder>
#include <memory>

#include "core/Error.h"
#include "core/Texts.h"
#include "platform/OutsideNames.h"

namespace {

// A Ref owns one reference and gives it back at the end of its scope. GMime takes a reference of
// its own to the objects it is handed, so a Ref may go while the mail still uses the object.
struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Ref = std::unique_ptr<T, Unref>;

// Texts that GLib allocates have to go back through g_free, not delete.
struct FreeText {
    void operator()(char* text) const { g_free(text); }
};
using Text = std::unique_ptr<char, FreeText>;

void prepareLibrary() {
    // C++ runs the initialization of a static once, even when several threads get here together.
    // The public functions below call this before they touch GMime.
    static const bool once = (g_mime_init(), true);
    Q_UNUSED(once)
}

// The mode 0600 matters only with O_CREAT: a new file can then be read by its owner alone.
// O_CLOEXEC keeps the open file from programs that are started meanwhile.
Ref<GMimeStream> openStream(const QString& fileName, int flags) {
    GError* error = nullptr;
    Ref<GMimeStream> stream(
        g_mime_stream_fs_open(QFile::encodeName(fileName), flags | O_CLOEXEC, 0600, &error));
    if (stream) return stream;
    const QString reason = error ? QString::fromUtf8(error->message) : QString();
    g_clear_error(&error);
    throw Error(fileName + ": " + reason);
}

// ----------------------------------------------------------------------------------------------- writing

// Receivers keep "application" parts as files, whatever their names end in.
Ref<GMimePart> attachment(const QString& path) {
    // Compared in lower case, so "scan.JPG" is sent as image/jpeg. A report page ending in "HTM"
    // goes out as application/octet-stream.
    const QString ending = QFileInfo(path).suffix().toLower();
    const bool isPicture = ending == "jpg" || ending == "jpeg";
    const char* kind = ending == "dcm"   ? "dicom"
                       : ending == "zip" ? "zip"
                       : isPicture       ? "jpeg"
                                         : "octet-stream";
    Ref<GMimePart> part(g_mime_part_new_with_type(isPicture ? "image" : "application", kind));
    g_mime_part_set_filename(part.get(), QFileInfo(path).fileName().toUtf8());
    g_mime_part_set_content_encoding(part.get(), GMIME_CONTENT_ENCODING_BASE64);
    const Ref<GMimeStream> stream = openStream(path, O_RDONLY);
    // Holds the stream and not its bytes, so the file is read when the mail is written and has to
    // exist until then. The default encoding says that the file itself is not encoded; the base64
    // above applies to the output.
    const Ref<GMimeDataWrapper> content(
        g_mime_data_wrapper_new_with_stream(stream.get(), GMIME_CONTENT_ENCODING_DEFAULT));
    g_mime_part_set_content(part.get(), content.get());
    return part;
}

Ref<GMimeMessage> messageOf(const OutgoingMail& mail) {
    Ref<GMimeMessage> message(g_mime_message_new(true));
    const auto add = [&](GMimeAddressType type, const MailAddress& who) {
        g_mime_message_add_mailbox(message.get(), type, who.name.toUtf8(), who.address.toUtf8());
    };
    add(GMIME_ADDRESS_TYPE_FROM, mail.from);
    for (const MailAddress& to : mail.to) add(GMIME_ADDRESS_TYPE_TO, to);
    g_mime_message_set_subject(message.get(), mail.subject.toUtf8(), "utf-8");
    GDateTime* now = g_date_time_new_now_local();
    g_mime_message_set_date(message.get(), now);
    g_date_time_unref(now);
    const Text id(g_mime_utils_generate_message_id(mail.from.address.section('@', -1).toUtf8()));
    g_mime_message_set_message_id(message.get(), id.get());

    const Ref<GMimeMultipart> parts(g_mime_multipart_new_with_subtype("mixed"));
    const Ref<GMimeTextPart> text(g_mime_text_part_new_with_subtype("plain"));
    g_mime_text_part_set_text(text.get(), mail.text.toUtf8());
    // Quoted-printable carries long lines and letters beyond ASCII through servers that accept
    // neither.
    g_mime_part_set_content_encoding(GMIME_PART(text.get()), GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE);
    g_mime_multipart_add(parts.get(), GMIME_OBJECT(text.get()));
    for (const QString& file : mail.files)
        g_mime_multipart_add(parts.get(), GMIME_OBJECT(attachment(file).get()));
    g_mime_message_set_mime_part(message.get(), GMIME_OBJECT(parts.get()));
    return message;
}

// ----------------------------------------------------------------------------------------------- reading

QString addressesOf(InternetAddressList* list) {
    constexpr int longest = 10'000;  // letters, since the window measures the whole text
    if (!list) return {};
    const Text text(internet_address_list_to_string(list, nullptr, false));
    return QString::fromUtf8(text.get()).left(longest);
}

void takeHead(GMimeMessage* message, MailHead& head) {
    constexpr int longestSubject = 1000;
    // A mail without a subject gives a null pointer here, which fromUtf8 turns into an empty text.
    head.subject = QString::fromUtf8(g_mime_message_get_subject(message)).left(longestSubject);
    head.from = addressesOf(g_mime_message_get_from(message));
    head.to = addressesOf(g_mime_message_get_to(message));
    head.cc = addressesOf(g_mime_message_get_cc(message));
    // The date still belongs to the message, so it is not released. Without one, head.date stays
    // invalid.
    if (GDateTime* date = g_mime_message_get_date(message))
        head.date = QDateTime::fromSecsSinceEpoch(g_date_time_to_unix(date));
}

// Gives null when the stream holds no mail. Both callers check for that.
Ref<GMimeMessage> parse(GMimeStream* stream) {
    const Ref<GMimeParser> parser(g_mime_parser_new_with_stream(stream));
    return Ref<GMimeMessage>(g_mime_parser_construct_message(parser.get(), nullptr));
}

/// Goes through the parts of a mail.
class PartReader {
public:
    PartReader(ReceivedMail& mail, const QString& folder) : m_mail(mail), m_folder(folder) {}

    void Read(GMimeObject* object, int depth = 0) {
        // Mails from outside can be nested as deeply as their sender likes, and each level takes
        // space on the stack. What lies deeper is left out without an error.
        constexpr int deepest = 100;
        if (!object || depth > deepest) return;
        if (GMIME_IS_MULTIPART(object)) {
            GMimeMultipart* parts = GMIME_MULTIPART(object);
            const GMimeContentType* type = g_mime_object_get_content_type(object);
            const bool offersChoice =
                g_mime_content_type_is_type(const_cast<GMimeContentType*>(type), "multipart", "alternative");
            const qsizetype first = m_texts.size();
            for (int i = 0; i < g_mime_multipart_get_count(parts); ++i) {
                // Example: one text was there before, so `first` is 1. The plain form raises the
                // size to 2. The HTML form makes it 3 with `before` at 2, so remove(1, 1) drops
                // the plain form. A form that yields no text leaves the earlier one in place.
                const qsizetype before = m_texts.size();
                Read(g_mime_multipart_get_part(parts, i), depth + 1);
                // A text can come in several forms. The last one is the richest, so it replaces the others.
                if (offersChoice && m_texts.size() > before) m_texts.remove(first, before - first);
            }
        } else if (GMIME_IS_MESSAGE_PART(object)) {
            // Of a forwarded mail only the content is read. Its subject and addresses do not
            // appear in the result.
            if (GMimeMessage* forwarded = g_mime_message_part_get_message(GMIME_MESSAGE_PART(object)))
                Read(g_mime_message_get_mime_part(forwarded), depth + 1);
        } else if (GMIME_IS_PART(object)) {
            ReadLeaf(GMIME_PART(object));
        }
    }

    // Puts the texts below each other: a letter, the mail that it forwards, the note of a mailing list.
    void PutTextsTogether() {
        for (const Letter& letter : std::as_const(m_texts)) {
            if (!m_mail.letter.isEmpty()) m_mail.letter.append({"\n", {}, {}});
            m_mail.letter += letter;
        }
    }

private:
    void ReadLeaf(GMimePart* part) {
        GMimeContentType* type = g_mime_object_get_content_type(GMIME_OBJECT(part));
        // Media types may be written in any case, so "TEXT" has to match as well.
        const QByteArray kind = QByteArray(g_mime_content_type_get_media_type(type)).toLower();
        // The data of an appointment is shown only in a mail without any other text.
        const bool isTold = !m_texts.isEmpty() && g_mime_content_type_is_type(type, "text", "calendar");
        // The order decides: a text that is attached, or an appointment after another text, fails
        // this test and goes on to TakeOther, which names it if it has a file name. Parts of the
        // kind "application" are written to the folder.
        if (kind == "text" && GMIME_IS_TEXT_PART(part) && !isTold && !g_mime_part_is_attachment(part))
            TakeText(GMIME_TEXT_PART(part));
        else if (kind == "application")
            Save(part);
        else
            TakeOther(part, kind == "image" ? g_mime_part_get_content_id(part) : nullptr);
    }

    // Keeps pictures that have an id, since the letter can show them, and names other attachments. Many
    // programs give an id to every picture, so one that is marked as an attachment is named, too.
    void TakeOther(GMimePart* part, const char* id) {
        // A picture that cannot be read, or comes after the limit is used up, is entered as a null
        // image under its id.
        if (id) m_mail.inside.insert(QString::fromUtf8(id), PictureOf(part));
        if (const char* name = g_mime_part_get_filename(part);
            name && (!id || g_mime_part_is_attachment(part)))
            m_mail.notSaved << QString::fromUtf8(name);
    }

    void TakeText(GMimeTextPart* part) {
        // Cuts the text at 1,048,576 letters before ReadPage works on it, which limits the time
        // and memory one mail can take.
        constexpr int longest = 1 << 20;
        const QString text = LetterOf(GMIME_PART(part), g_mime_text_part_get_charset(part)).left(longest);
        const bool isHtml =
            g_mime_content_type_is_type(g_mime_object_get_content_type(GMIME_OBJECT(part)), "text", "html");
        // Many programs add an empty page to the letter or the appointment.
        const Letter letter = ReadPage(isHtml ? text : "<pre>" + text.toHtmlEscaped());
        // The first test catches pages that have tags but nothing to show, the second plain text
        // that is nothing but spaces and line ends.
        if (!letter.isEmpty() && !text.trimmed().isEmpty()) m_texts.append(letter);
    }

    // Reads a picture, scaled down to a sheet on the screen. A small file can hold a picture of any size, so
    // the pixels of all pictures are limited.
    QImage PictureOf(GMimePart* part) {
        constexpr QSize sheet(880, 1200);
        constexpr qint64 mostPixels = 500'000'000, fewest = 5'000'000;
        QBuffer file;
        file.setData(ContentOf(part));
        QImageReader reader(&file);
        // The format is told from the content, not from the type the mail claims. The short list
        // keeps other image plugins of Qt away from data from outside.
        if (!QByteArrayList{"png", "jpeg", "gif", "bmp"}.contains(reader.format())) return {};
        const QSize size = reader.size();
        // The size comes from the head of the file, before anything is decoded. Every picture
        // costs at least 5 million, also one of unknown size, so no more than 100 are read. One of
        // 20,000 x 20,000 costs 400 million.
        m_pixels += std::max(fewest, qint64(size.width()) * size.height());
        if (m_pixels > mostPixels) return {};
        reader.setAutoTransform(true);
        // Pictures are only made smaller: 1760 x 1200 becomes 880 x 600. A very thin strip could
        // be rounded to a height of 0, so each side is kept at 1 or more.
        if (size.boundedTo(sheet) != size)
            reader.setScaledSize(size.scaled(sheet, Qt::KeepAspectRatio).expandedTo({1, 1}));
        return reader.read();
    }

    // The text of a letter. Some letters in Latin-1 claim to be in UTF-8, and others name an unknown
    // character set.
    static QString LetterOf(GMimePart* part, const char* characterSet) {
        const QByteArray bytes = ContentOf(part);
        QStringDecoder decoder(characterSet ? characterSet : "");
        // The decoding happens in the conversion to QString, so hasError() says something only
        // after this line.
        const QString text = decoder.isValid() ? decoder(bytes) : QString();
        // The character set that the mail names is believed only when it is known and fits all
        // bytes. Otherwise DecodeFileText works from the bytes alone.
        return decoder.isValid() && !decoder.hasError() ? text : DecodeFileText(bytes);
    }

    static QByteArray ContentOf(GMimePart* part) {
        GMimeDataWrapper* content = g_mime_part_get_content(part);
        if (!content) return {};
        const Ref<GMimeStream> memory(g_mime_stream_mem_new());
        // Writing the content undoes its transfer encoding, for example base64.
        g_mime_data_wrapper_write_to_stream(content, memory.get());
        const GByteArray* bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory.get()));
        // Makes a copy, because the bytes belong to the memory stream, which ends with this
        // method.
        return {reinterpret_cast<const char*>(bytes->data), qsizetype(bytes->len)};
    }

    // The path for an attachment: its name without folders, and never that of an existing file.
    QString PlaceOf(const char* nameInMail) const {
        // The name comes from outside and may hold a path of either style: "C:\scans\a.zip" gives
        // "a.zip" and "../../x" gives "x". A missing name, or one that ends in a slash, becomes
        // "attachment".
        const QString named = QString::fromUtf8(nameInMail).replace('\\', '/').section('/', -1);
        const QString name = OutsideNames::plainName(named.isEmpty() ? "attachment" : named);
        QString place = m_folder + name;
        // exists() follows links and denies one that leads nowhere, hence the extra question for
        // links. A second "a.zip" is saved as "2-a.zip".
        for (int i = 2; QFileInfo(place).isSymLink() || QFileInfo::exists(place); ++i)
            place = m_folder + QString("%1-").arg(i) + name;
        return place;
    }

    void Save(GMimePart* part) {
        GMimeDataWrapper* content = g_mime_part_get_content(part);
        if (!content) return;
        const QString place = PlaceOf(g_mime_part_get_filename(part));
        // O_EXCL lets the opening fail if a file or link has taken the name since PlaceOf looked.
        const Ref<GMimeStream> file = openStream(place, O_WRONLY | O_CREAT | O_EXCL);
        const bool isWritten = g_mime_data_wrapper_write_to_stream(content, file.get()) >= 0 &&
                               g_mime_stream_flush(file.get()) == 0;
        // Ends the reading of the whole mail, so `attachments` lists only files that were written
        // completely.
        if (!isWritten) throw Error(place + ": " + QString::fromLocal8Bit(strerror(errno)));
        m_mail.attachments << place;
    }

    ReceivedMail& m_mail;
    const QString m_folder;
    // Kept apart from the letter until the end, because Read can take a text back when a richer
    // form follows.
    QList<Letter> m_texts;
    qint64 m_pixels = 0;  // pixels of all pictures so far
};

}  // namespace

void WriteMail(const OutgoingMail& mail, const QString& fileName) {
    prepareLibrary();
    const Ref<GMimeMessage> message = messageOf(mail);
    const Ref<GMimeStream> file = openStream(fileName, O_WRONLY | O_CREAT | O_TRUNC);
    GMimeFormatOptions* options = g_mime_format_options_clone(nullptr);
    // Mail servers expect lines to end in CR and LF, whatever this system uses.
    g_mime_format_options_set_newline_format(options, GMIME_NEWLINE_FORMAT_DOS);
    // Here the attached files are read, piece by piece, and encoded.
    const ssize_t written = g_mime_object_write_to_stream(GMIME_OBJECT(message.get()), options, file.get());
    g_mime_format_options_free(options);
    if (written < 0 || g_mime_stream_flush(file.get()) != 0)
        throw Error(fileName + ": " + QString::fromLocal8Bit(strerror(errno)));
}

MailHead ReadMailHead(const QByteArray& lines) {
    prepareLibrary();
    const Ref<GMimeStream> stream(g_mime_stream_mem_new_with_buffer(lines.constData(), size_t(lines.size())));
    MailHead head;
    // Lines that cannot be read as a mail give an empty head and no Error, unlike in ReadMail.
    if (const Ref<GMimeMessage> message = parse(stream.get())) takeHead(message.get(), head);
    return head;
}

ReceivedMail ReadMail(const QString& fileName, const QString& folder) {
    prepareLibrary();
    const Ref<GMimeStream> stream = openStream(fileName, O_RDONLY);
    const Ref<GMimeMessage> message = parse(stream.get());
    if (!message) throw Error(fileName + ": no mail");
    ReceivedMail mail;
    takeHead(message.get(), mail);
    QDir().mkpath(folder);
    PartReader reader(mail, folder);
    reader.Read(g_mime_message_get_mime_part(message.get()));
    // Has to wait until all parts are read, since the choice between forms of a text is settled
    // only then.
    reader.PutTextsTogether();
    return mail;
}
