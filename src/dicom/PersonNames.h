#pragma once

#include <QString>

/// Turns a name as DICOM writes it ("Doe^John") into the form that people read ("Doe, John").
QString PNToDisplayName(const QString& name);
/// Makes a text safe to show beside others: one that is written from right to left cannot change the order of
/// the dates and numbers beside it.
QString ShownText(const QString& text);
/// A name in either form without its empty parts, for places where a name is only shown: "Doe, John, Dr.".
QString ShownName(const QString& name);
QString DisplayNameToPN(const QString& name);
QString StripTrailingCarets(const QString& text);
QString GetPNFamilyWildcard(const QString& name);  // "Doe*"; a name without "^" stays
QString GetPNGivenName(const QString& name);

QString GenerateAnonymousName();                      // "Anonymous^" and a number below 1000
QString GenerateAnonymousID();                        // "ANON-" and three numbers below 1000
QString AnonymizeBirthDate(const QString& dateText);  ///< 1 January of that year, in the locale's format
