/*
 * Reads and writes single text elements of a toolkit dataset and settles which character set it
 * names. The reader asks the toolkit for decoded text first and falls back to the raw bytes; the
 * writers leave the encoding to the toolkit or encode in Windows-1252 themselves. The functions
 * for character sets build on these.
 */
#include "dicom/DatasetTags.h"

#include <QStringEncoder>

#include "core/LocalSettings.h"
#include "core/Texts.h"
#include "dicom/EncodedTexts.h"
#include "toolkit/tolvane_api.h"

namespace {

constexpr TTagArray characterSetTag{0x0008, 0x0005};

}  // namespace

bool GetTagString(IDcmDataset& dataset, TTagArray tag, QString& value) {
    const char16_t* text = nullptr;
    if (dataset.FindAndGetString(quint16(tag.Group), quint16(tag.Element), text, false) && text) {
        value = QString::fromUtf16(text);
        return true;
    }
    // Some archives name a wrong character set. A name with wrong letters is better than none.
    const char* bytes = nullptr;
    // Until one of the two ways succeeds value is not touched, so a caller can preset a default.
    if (!dataset.FindAndGetAnsiString(quint16(tag.Group), quint16(tag.Element), bytes, false) || !bytes)
        return false;
    value = DecodeWithCharacterSet(bytes, {});
    return true;
}

bool SetTagString(IDcmDataset& dataset, TTagArray tag, const QString& value) {
    return dataset.PutAndInsertString(quint16(tag.Group), quint16(tag.Element),
                                      value.toStdU16String().c_str(), u"", true);
}

bool SetTagString(IDcmDataset& dataset, TTag tag, const QString& value) {
    return SetTagString(dataset, TTagArray{tag.Group, tag.Element}, value);
}

bool SetTagAnsiString(IDcmDataset& dataset, TTagArray tag, const QString& value) {
    const QByteArray bytes = QStringEncoder("windows-1252").encode(value);
    return dataset.PutAndInsertAnsiString(quint16(tag.Group), quint16(tag.Element), bytes.constData(), true);
}

QString GetCharSetAccordingToBehavior(const TLocalSettings& settings, IDcmDataset* dataset) {
    // Stays empty when there is no dataset or no such element; the settings then choose without a
    // candidate.
    QString candidate;
    if (dataset) GetTagString(*dataset, characterSetTag, candidate);
    return settings.GetCharSetAccordingToBehavior(candidate);
}

void TDCMCharacterSet::VerifyCharacterSet(IDcmDataset& dataset, const QString& defaultCharacterSet) {
    const QString fallback =
        defaultCharacterSet.isEmpty() ? QStringLiteral("ISO_IR 100") : defaultCharacterSet;
    QString value;
    // The result can be ignored: when the read fails, value stays empty and leads to the fallback,
    // just as a blank one does.
    GetTagString(dataset, characterSetTag, value);
    SetTagString(dataset, characterSetTag,
                 TrimmedValue(value).isEmpty() ? fallback : VerifyCharacterSetString(value, fallback));
}
