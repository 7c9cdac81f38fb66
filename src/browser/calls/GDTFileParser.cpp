/*
 * Reads a small text file of numbered fields into a study record. The bytes are first decoded, by
 * the character set that the file names or by a guess, then cut into lines, and each line is
 * entered by the field numbers of the settings. GetStudyInfoSoon does the same on a separate
 * thread and waits only briefly, then lets a timer fetch the result.
 */
#include "browser/calls/GDTFileParser.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QSemaphore>
#include <QStringDecoder>
#include <QTimer>
#include <algorithm>
#include <thread>

#include "core/Texts.h"

namespace {

struct Line {
    QString field;
    QString content;
};

QList<Line> linesOf(const QString& text) {
    QList<Line> lines;
    for (QString line : text.split('\n')) {
        if (line.endsWith('\r')) line.chop(1);
        // "0153101Miller" gives field "3101" and content "Miller". The length in the first three
        // characters is skipped, not compared.
        lines.append({line.mid(3, 4), line.mid(7)});
    }
    return lines;
}

// Whether the patient's name or address was read as Windows-1252 but is in code page 437: "J”rg" for "Jörg",
// "MšLLER" for "MÜLLER", "šnal" for "Ünal". In other fields such characters are quotation marks.
bool hasUmlautsOf437(const QString& text) {
    // A genuine "š" inside a word, before a small letter as in "Dušan", does not match, so such
    // names keep their reading.
    const QRegularExpression umlaut(R"(\p{L}[„”]\p{L}|™\p{L}|š\p{Lu}|(?<!\p{L})š\p{L}|\x{81})");
    const QList<Line> lines = linesOf(text);
    return std::any_of(lines.begin(), lines.end(), [&](const Line& line) {
        return line.field.startsWith("310") && line.content.contains(umlaut);
    });
}

// The file as text. Its character set is named by a field, or else guessed from the bytes.
QString decoded(const QByteArray& bytes) {
    constexpr QLatin1String characterSetField("9206");
    // Latin-1 gives one character for each byte, so field numbers can be read before the character
    // set is known.
    for (const Line& line : linesOf(QString::fromLatin1(bytes))) {
        if (line.field != characterSetField) continue;
        QStringDecoder decoder(line.content == "2" ? "IBM437" : "windows-1252");
        // Another value, or a character set that this Qt cannot decode, leaves the choice to the
        // guess below.
        if ((line.content == "2" || line.content == "3") && decoder.isValid()) return decoder(bytes);
    }
    const QString text = DecodeFileText(bytes);
    QStringDecoder of437("IBM437");
    return of437.isValid() && hasUmlautsOf437(text) ? of437(bytes) : text;
}

// Turns ddmmyyyy into yyyymmdd.
QString dateOf(const QString& content) {
    // "24121980" becomes "1980" + "12" + "24".
    return content.mid(4) + content.mid(2, 2) + content.left(2);
}

QString sexOf(const QString& content) {
    return content == "1" ? "M" : content == "2" ? "F" : "O";
}

void enter(const Line& line, const TBDTGDTSettings& fields, TStudyInfo* study) {
    // The first setting with the line's number takes it. Of repeated fields the last one counts.
    const auto& [field, content] = line;
    if (field == fields.PatientID)
        study->PatientID = content;
    else if (field == fields.PatientName)
        study->PatientName = content;
    else if (field == fields.PatientAge)
        study->PatientName += ", " + content;
    else if (field == fields.PatientBD)
        study->PatientBD = dateOf(content);
    else if (field == fields.StudyDate)
        study->StudyDate = dateOf(content);
    else if (field == fields.StudyInstanceUID)
        study->StudyInstanceUID = content;
    else if (field == fields.StudyDescription)
        study->StudyDescription = content;
    else if (field == fields.PhysiciansName)
        study->PhysiciansName = content;
    else if (field == fields.Modalities)
        study->Modalities = content;
    else if (field == fields.AccessionNumber)
        study->AccessionNumber = content;
    else if (field == fields.PatientSex)
        study->PatientSex = sexOf(content);
}

}  // namespace

TStudyInfo TGDTFileParser::GetStudyInfo(const QString& fileName, const TBDTGDTSettings& settings) {
    constexpr qint64 largest = 1 << 20;
    TStudyInfo study;
    QFile file(fileName);
    const QFileInfo entry(fileName);
    // The size is tested before reading, so that a huge file is not loaded into memory.
    if (!entry.isFile() || entry.size() > largest || !file.open(QIODevice::ReadOnly)) return study;
    for (const Line& line : linesOf(decoded(file.readAll()))) enter(line, settings, &study);
    return study;
}

std::optional<TStudyInfo> TGDTFileParser::GetStudyInfoSoon(
    const QString& fileName, const TBDTGDTSettings& settings, QObject* owner,
    const std::function<void(const TStudyInfo&)>& later) {
    constexpr int patience = 500, pause = 200;  // ms
    // Shared by thread and timer, since either can outlast the other. The semaphore is released
    // only after `study` is written, so whoever acquires it sees the complete result.
    struct Reading {
        QSemaphore isDone;
        TStudyInfo study;
    };
    const auto reading = std::make_shared<Reading>();
    // A thread of its own: the program's end must not wait for a share that has gone.
    std::thread([reading, fileName, settings] {
        reading->study = GetStudyInfo(fileName, settings);
        reading->isDone.release();
    }).detach();
    if (reading->isDone.tryAcquire(1, patience)) return reading->study;
    // As a child of `owner` the timer ends with it, and `later` is then not called.
    auto* look = new QTimer(owner);
    QObject::connect(look, &QTimer::timeout, owner, [look, reading, later] {
        // Takes the only permit, so `later` runs once, even if it runs an event loop in which the
        // timer fires again.
        if (!reading->isDone.tryAcquire()) return;
        look->deleteLater();
        later(reading->study);
    });
    look->start(pause);
    return {};
}
