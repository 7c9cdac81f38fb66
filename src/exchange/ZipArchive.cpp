/*
 * Unpacks and packs ZIP archives with libzip. Unpack checks the space, then goes through the
 * entries in order, asks for passwords when an entry needs one, and notes what it had to leave
 * out. Pack first registers the files; reading, compressing and writing happen in zip_close, which
 * reports progress and asks about cancelling through two callbacks. Both directions share the
 * owning pointers, which discard an archive on every early exit.
 */
#include "exchange/ZipArchive.h"

#include <zip.h>

#include <QDir>
#include <QFileInfo>
#include <QStorageInfo>
#include <algorithm>
#include <limits>
#include <memory>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "platform/OutsideNames.h"
#include "ui/language/Language.h"

namespace {

// Discarding drops pending changes without writing them. Pack therefore has to call zip_close
// itself and then give up the pointer.
struct ZipCloser {
    void operator()(zip_t* archive) const { zip_discard(archive); }
    void operator()(zip_file_t* entry) const { zip_fclose(entry); }
};
using Archive = std::unique_ptr<zip_t, ZipCloser>;
using Entry = std::unique_ptr<zip_file_t, ZipCloser>;

constexpr qint64 reserve = 500ll << 20;  // bytes that stay free, so that the server can receive

constexpr zip_uint32_t unixLink = 0120000, unixKind = 0170000;

// For Unix entries the upper 16 bits of the attributes are the file mode: 0120777 masked with
// 0170000 gives 0120000, a link.
bool isLink(zip_t* archive, zip_uint64_t index) {
    zip_uint8_t system = 0;
    zip_uint32_t attributes = 0;
    return zip_file_get_external_attributes(archive, index, 0, &system, &attributes) == 0 &&
           system == ZIP_OPSYS_UNIX && ((attributes >> 16) & unixKind) == unixLink;
}

// The path for an entry below `target`; empty when a part of the entry's name is refused. Some programs write
// "./IM/1" and "IM//1".
QString placeOf(const QString& name, const QString& target) {
    // "IM\1", "./IM/1" and "IM//1" all become "IM/1". `target` must end with a slash, since the
    // parts are appended directly.
    QStringList parts = QString(name).replace('\\', '/').split('/', Qt::SkipEmptyParts);
    parts.removeAll(".");
    for (const QString& part : parts)
        if (!OutsideNames::isPlainName(part)) return {};
    return parts.isEmpty() ? QString() : target + parts.join('/');
}

bool isWrongPassword(int code) {
    return code == ZIP_ER_NOPASSWD || code == ZIP_ER_WRONGPASSWD;
}

// Carries progress and the wish to cancel through all entries of one Unpack.
struct Unpacking {
    const ZipArchive::Questions& questions;
    qint64 done = 0, whole = 1;  // bytes
    bool isCancelled = false;

    bool goOn() {
        // After a cancel the user is not asked again. The limit of 100 is needed because an entry
        // that is tried with several passwords adds its bytes each time.
        isCancelled = isCancelled || !questions.goOn(int(std::min<qint64>(100, done * 100 / whole)));
        return !isCancelled;
    }
};

// Returns libzip's error code, 0 when the whole entry was written. An entry that unpacks to more than its
// stated size is meant to fill the disc: reading stops there.
int extract(zip_t* archive, const zip_stat_t& facts, const QString& path, Unpacking& progress) {
    // Opens with the password that was last set for the archive. A missing or wrong one shows up
    // here as an error code.
    const Entry entry(zip_fopen_index(archive, facts.index, 0));
    if (!entry) return zip_error_code_zip(zip_get_error(archive));
    QDir().mkpath(QFileInfo(path).path());
    int code = 0;
    WriteFile(path, [&](QIODevice& file) {
        QByteArray block(1 << 18, Qt::Uninitialized);
        zip_int64_t size = 0;
        zip_uint64_t written = 0;
        while (progress.goOn() &&
               (size = zip_fread(entry.get(), block.data(), zip_uint64_t(block.size()))) > 0) {
            // What the stated size still allows. With 100 bytes stated and a block of 150, the
            // first 100 are written and the entry counts as inconsistent.
            const auto expected = zip_int64_t(facts.size - written);
            WriteAll(file, block.first(std::min(size, expected)));
            if (size > expected) {
                code = ZIP_ER_INCONS;
                return;
            }
            written += zip_uint64_t(size);
            progress.done += size;
        }
        // A negative size is a read error, such as a wrong checksum, which libzip can report only
        // at the end of the data.
        if (size < 0) code = zip_error_code_zip(zip_file_get_error(entry.get()));
    });
    // A cancelled file is removed at once. After an error the part stays, and Unpack decides
    // whether to keep it.
    if (progress.isCancelled) QFile::remove(path);
    return code;
}

QString inWords(int code) {
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    const QString words = QString::fromUtf8(zip_error_strerror(&error));
    zip_error_fini(&error);
    return words;
}

// Adds up the sizes that the entries state. One that states none, or would overflow the sum, is
// skipped.
qint64 sizeOfAll(zip_t* archive, zip_int64_t count) {
    qint64 bytes = 0;
    for (zip_int64_t i = 0; i < count; ++i) {
        zip_stat_t facts;
        zip_stat_init(&facts);
        if (zip_stat_index(archive, zip_uint64_t(i), 0, &facts) == 0 && (facts.valid & ZIP_STAT_SIZE) &&
            facts.size < zip_uint64_t(std::numeric_limits<qint64>::max() - bytes))
            bytes += qint64(facts.size);
    }
    return bytes;
}

// Packing files that are compressed or scrambled already only costs time.
bool isWorthPacking(const QString& file) {
    static const QStringList small{"enc", "jpg", "jpeg", "zip"};
    return !small.contains(QFileInfo(file).suffix().toLower());
}

using GoOn = std::function<bool(int percent)>;

// Shared by both callbacks: showProgress records the cancel, and isCancelled passes it on to
// libzip.
struct PackingProgress {
    const GoOn& goOn;
    bool isCancelled = false;
};

void showProgress(zip_t*, double share, void* progress) {
    auto& state = *static_cast<PackingProgress*>(progress);
    state.isCancelled = state.isCancelled || !state.goOn(int(share * 100));
}

int isCancelled(zip_t*, void* progress) {
    return static_cast<PackingProgress*>(progress)->isCancelled ? 1 : 0;
}

}  // namespace

ZipArchive::Outcome ZipArchive::Unpack(const QString& path, const QString& target, const Questions& questions,
                                       QString& problem, QStringList* leftOut) {
    int code = 0;
    const Archive archive(zip_open(QFile::encodeName(path).constData(), ZIP_RDONLY, &code));
    if (!archive) {
        problem = path + '\n' + inWords(code);
        return Outcome::Failed;
    }
    const zip_int64_t count = zip_get_num_entries(archive.get(), 0);
    // The added 1 keeps the divisor in goOn above zero when all entries are empty.
    Unpacking progress{questions, 0, sizeOfAll(archive.get(), count) + 1};
    if (progress.whole > QStorageInfo(target).bytesAvailable() - reserve) {
        problem = path;
        return Outcome::NoSpace;
    }
    QStringList problems, remains;
    int unpacked = 0;
    // `asked` tells the question that an earlier password did not settle things. `hasOpened` says
    // that an encrypted entry was read, and decides what an empty answer means.
    bool asked = false, hasOpened = false, nothingIsLeft = false;
    QByteArrayList passwords;  // the passwords that are still to be tried
    // Notes the reason and keeps the damaged file under a marked name. When there is no file to
    // keep, `nothingIsLeft` asks for a marker file at the end.
    const auto leaveOut = [&](const QString& name, const QString& reason, const QString& damaged = {}) {
        TLogger::getInstance()->LogError("Left out: " + name + ", " + reason, path);
        problems << name + ": " + reason;
        passwords.clear();
        if (!damaged.isEmpty() && QFile::rename(damaged, damaged + Remains))
            remains << damaged + Remains;
        else
            nothingIsLeft = true;
    };
    // The index advances only when an entry is finished or left out. A wrong password leaves it
    // unchanged, so the same entry is tried again.
    for (zip_int64_t i = 0; i < count;) {
        if (!progress.goOn()) return Outcome::Cancelled;
        const auto index = zip_uint64_t(i);
        zip_stat_t facts;
        zip_stat_init(&facts);
        zip_stat_index(archive.get(), index, 0, &facts);
        const QString name = QString::fromUtf8(zip_get_name(archive.get(), index, 0));
        const QString place = placeOf(name, target);
        // Folder entries are passed over silently, since extract creates the folders that files
        // need.
        if (name.endsWith('/') || place.isEmpty() || isLink(archive.get(), index)) {
            if (!name.endsWith('/')) leaveOut(name, "a name that leads elsewhere");
            ++i;
            continue;
        }
        code = extract(archive.get(), facts, place, progress);
        if (progress.isCancelled) return Outcome::Cancelled;
        // One of 256 wrong passwords passes the archive's own test and shows as damaged content.
        const bool isEncrypted =
            (facts.valid & ZIP_STAT_ENCRYPTION_METHOD) && facts.encryption_method != ZIP_EM_NONE;
        if (isWrongPassword(code) || (isEncrypted && (code == ZIP_ER_CRC || code == ZIP_ER_ZLIB))) {
            QFile::remove(place);
            // A password with umlauts has two encodings: both are tried.
            if (passwords.isEmpty()) {
                const QString password = questions.password(asked);
                // An empty answer before any encrypted entry has opened cancels everything. Later
                // it gives up just this entry, and the others go on.
                if (password.isEmpty() && !hasOpened) return Outcome::Cancelled;
                asked = true;
                if (password.isEmpty()) {
                    leaveOut(name, inWords(code));
                    ++i;
                    continue;
                }
                // "ä" is one byte in the Windows character set but two in UTF-8. A plain ASCII
                // password is the same in both, so the second try is dropped.
                passwords = {password.toUtf8(), EncodeAnsi(password)};
                if (passwords[0] == passwords[1]) passwords.removeLast();
            }
            // The password stays set for the following entries, so a password for the whole
            // archive is asked for once.
            zip_set_default_password(archive.get(), passwords.takeFirst().constData());
            continue;
        }
        // This entry is settled. An encoding left over from it must not be tried on a later entry
        // in place of a new question.
        passwords.clear();
        if (code == 0) ++unpacked;
        hasOpened = hasOpened || (code == 0 && isEncrypted);
        if (code != 0) leaveOut(name, inWords(code), place);
        ++i;
    }
    if (leftOut) *leftOut += problems;
    // An empty file marks the folder as incomplete when something left out has no damaged file to
    // show for it.
    if (unpacked > 0 && nothingIsLeft) WriteFile(target + Remains, QByteArray());
    // An archive without files, or with folders alone, counts as unpacked, since nothing went
    // wrong.
    if (unpacked > 0 || problems.isEmpty()) return Outcome::Unpacked;
    for (const QString& file : remains) QFile::remove(file);
    // Names at most ten entries, to keep the message short.
    problem = path + '\n' + problems.mid(0, 10).join('\n');
    return Outcome::Failed;
}

QString ZipArchive::InWords(Outcome outcome, const QString& problem) {
    if (outcome != Outcome::NoSpace) return problem;
    return TNyLocalize::Localize("NotEnoughSpace", "There is not enough disc space.") + '\n' + problem;
}

bool ZipArchive::Pack(const QString& path, const QStringList& files, const QString& password,
                      const GoOn& goOn) {
    int code = 0;
    Archive archive(zip_open(QFile::encodeName(path).constData(), ZIP_CREATE | ZIP_TRUNCATE, &code));
    const auto check = [&](bool isDone) {
        if (isDone) return;
        throw Error(path + ": " + QString::fromUtf8(archive ? zip_strerror(archive.get()) : strerror(errno)));
    };
    check(archive != nullptr);
    // ZIP programs expect the password in the Windows character set. A password with other characters is
    // written in UTF-8.
    const QByteArray ansi = EncodeAnsi(password),
                     key = DecodeAnsi(ansi) == password ? ansi : password.toUtf8();
    for (const QString& file : files) {
        // This only names the file. Its content is read in zip_close, so the files must stay in
        // place until then.
        zip_source_t* source = zip_source_file(archive.get(), QFile::encodeName(file).constData(), 0, -1);
        check(source != nullptr);
        const zip_int64_t index = zip_file_add(archive.get(), QFileInfo(file).fileName().toUtf8().constData(),
                                               source, ZIP_FL_ENC_GUESS);
        // The archive takes over the source only when adding succeeds; otherwise it has to be
        // freed here.
        if (index < 0) zip_source_free(source);
        check(index >= 0);
        const auto entry = zip_uint64_t(index);
        if (!isWorthPacking(file)) zip_set_file_compression(archive.get(), entry, ZIP_CM_STORE, 0);
        if (!password.isEmpty())
            check(zip_file_set_encryption(archive.get(), entry, ZIP_EM_TRAD_PKWARE, key.constData()) == 0);
    }
    PackingProgress progress{goOn};
    zip_register_progress_callback_with_state(archive.get(), 0.01, &showProgress, nullptr, &progress);
    zip_register_cancel_callback_with_state(archive.get(), &isCancelled, nullptr, &progress);
    const bool isWritten = zip_close(archive.get()) == 0;
    // A successful zip_close has freed the archive, so the pointer must not discard it again.
    // After a failure it still owns it.
    if (isWritten) archive.release();
    // Comes before the check, since cancelling makes zip_close fail and would otherwise be thrown
    // as an error.
    if (progress.isCancelled) return false;
    check(isWritten);
    return true;
}
