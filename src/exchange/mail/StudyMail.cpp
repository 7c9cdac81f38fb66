#include "exchange/mail/StudyMail.h"

#include <QRandomGenerator>
#include <QRegularExpression>
#include <cmath>

QString NewMailId() {
    const QString signs = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    QString id;
    for (int i = 0; i < 5; ++i) id += signs[QRandomGenerator::global()->bounded(int(signs.size()))];
    return id;
}

QString SubjectOf(const MailPart& part, const QString& subject) {
    if (!part.IsPart()) return subject;
    return QString("DICOM-MAIL <PART%1:%2> MsgID ").arg(part.number).arg(part.count) + part.id + " :" +
           subject;
}

MailPart ReadMailPart(const QString& subject) {
    // The id of older senders can have any characters.
    static const QRegularExpression mark("DICOM-MAIL <PART(\\d{1,5}):(\\d{1,5})> MsgID (.{5})");
    const QRegularExpressionMatch found = mark.match(subject);
    if (!found.hasMatch()) return {};
    return {found.captured(1).toInt(), found.captured(2).toInt(), found.captured(3)};
}

// Each 57 bytes become a line of 76 characters and a line break. The mail's head is added.
qint64 EstimateMailSize(qint64 size) {
    return size + std::llrint(double(size) * 0.37 + 814);
}

int GetPartSize(qint64 limit) {
    return int(std::lrint(double(limit) / 1.385));
}
