#pragma once

#include <QString>

class TdcmHdrObj;

/// What the elements of a group are about: "Patient Module Group"; odd groups are private.
QString HeaderGroupName(int group);

/// Writes a header as XML, without its pixel data; values keep letters, digits and a few signs. When that
/// fails, it returns false, and a former file stays.
bool SaveHeaderAsXML(const TdcmHdrObj& header, const QString& fileName);
