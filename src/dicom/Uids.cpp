/*
 * Makes and recognises UIDs and holds small helpers for DICOM values.
 */
#include "dicom/Uids.h"

#include "dicom/DICOM.h"
#include "platform/OutsideNames.h"

QString GenerateUID(int kind) {
    return TDICOM::GetInstance()->GenerateUniqueIdentifier(QStringLiteral(".2%1").arg(kind));
}

bool IsOwnUID(const QString& uid) {
    // A UID made here is the root, a number and the kind.
    const auto rootOf = [](const QString& made) { return made.section('.', 0, -3); };
    // Compares all but the last two components with those of a newly made UID, so each check that
    // gets this far generates one. The kind only has to begin with 2.
    return uid.section('.', -1).startsWith('2') && rootOf(uid) == rootOf(GenerateUID(4));
}

bool IsValidUID(const QString& text) {
    return OutsideNames::isValidUID(text);
}

QString PadAETitle(const QString& title) {
    // Longer titles are cut off, shorter ones filled with blanks.
    return title.leftJustified(16, ' ', true);
}

int BitDepthToIndex(int bitDepth) {
    switch (bitDepth) {
        case 12:
            return 1;
        case 16:
            return 2;
        case 24:
            return 3;
        default:
            return 0;
    }
}
