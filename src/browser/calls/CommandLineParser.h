#pragma once

#include <QHash>
#include <QString>
#include <QStringList>

#include "core/Error.h"

/// Errors in a command line. Each message names the parameter or value.
class ECommandLineError : public Error {
    using Error::Error;
};
class EMissingValue : public ECommandLineError {
public:
    explicit EMissingValue(const QString& name) : ECommandLineError("Missing value for parameter: " + name) {}
};
class ETooManyValues : public ECommandLineError {
public:
    explicit ETooManyValues(const QString& name)
        : ECommandLineError("Too many values for parameter: " + name) {}
};
class EDuplicateParameter : public ECommandLineError {
public:
    explicit EDuplicateParameter(const QString& name) : ECommandLineError("Duplicate parameter: " + name) {}
};
class EUnknownParameter : public ECommandLineError {
public:
    explicit EUnknownParameter(const QString& token) : ECommandLineError("Not a valid parameter: " + token) {}
};
class EInvalidUID : public ECommandLineError {
public:
    explicit EInvalidUID(const QString& value) : ECommandLineError("Not a valid UID: " + value) {}
};

/// Reads a command line of the viewer, its tokens separated by U+007F: parameters with values, written
/// "/pid", "-pid" or "pid"; accession numbers as "-A1\A2"; loose files and folders; and calls from web pages
/// with the scheme "tessarocall:", which may search and do nothing else.
class TCommandLineParser {
public:
    /// Replaces what was found before. Throws an ECommandLineError; parameters before the fault are kept.
    void SetCommandLine(const QString& text);

    bool IsParamPresent(const QString& name) const { return FFoundParameters.contains(name); }
    int GetValueCountByParameterName(const QString& name) const {
        return int(FFoundParameters.value(name).size());
    }
    QStringList GetValues(const QString& name) const { return FFoundParameters.value(name); }
    /// Empty for an absent parameter or index.
    QString GetValueByIndex(const QString& name, int index) const {
        return FFoundParameters.value(name).value(index);
    }
    QString GetValueByParameterName(const QString& name) const { return GetValueByIndex(name, 0); }
    /// The accession numbers of `acc`, written " -A1\A2"; empty without them.
    QString MapAccNumbersToLegacyFormat() const;

    /// The files and folders of the line: loose ones, and the values of `load`, in their order.
    const QStringList& Paths() const { return FPaths; }

private:
    void Parse(const QStringList& tokens);
    qsizetype TakeParameter(const QString& name, const QStringList& tokens, qsizetype next);
    void TakeLegacyAccessionNumbers(const QString& token);
    void TakeWebCall(const QString& token);

    QHash<QString, QStringList> FFoundParameters;
    QStringList FPaths;
};
