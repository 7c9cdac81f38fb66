/*
 * Turns one text into parameters with values and a list of paths. SetCommandLine clears both and
 * cuts the text into tokens, and Parse walks over them, handing each named parameter to
 * TakeParameter. A web call replaces the whole line: its text is rewritten into tokens, checked,
 * and parsed from the start. Faults leave as exceptions.
 */
#include "browser/calls/CommandLineParser.h"

#include <QFileInfo>

#include "core/Logger.h"
#include "platform/OutsideNames.h"

namespace {

constexpr QChar separator(0x7F);
const QString webScheme = QStringLiteral("tessarocall:");

// The parameters and the most values that each takes; 0 for a switch.
const QHash<QString, int>& knownParameters() {
    static const QHash<QString, int> known = {{"acc", 10},  {"app", 0}, {"g", 1},    {"i", 0},
                                              {"load", 10}, {"pid", 1}, {"suid", 10}};
    return known;
}

// The parameter that a token names, or an empty text.
QString parameterName(const QString& token) {
    // Only one leading sign is removed, and case counts: "/PID" names nothing. Since the bare name
    // counts too, a value such as "load" or "i" is read as a parameter.
    QString name = token.startsWith('/') || token.startsWith('-') ? token.mid(1) : token;
    if (name == "l") name = "load";
    return knownParameters().contains(name) ? name : QString();
}

bool isWebCall(const QString& token) {
    return token.startsWith(webScheme, Qt::CaseInsensitive);
}

QStringList tokensOf(const QString& text) {
    QStringList tokens;
    for (const QString& token : text.split(separator))
        if (!token.trimmed().isEmpty()) tokens.append(token.trimmed());
    return tokens;
}

// A web page may search for studies; it may not name files.
void refuseAllButSearches(const QStringList& tokens) {
    static const QStringList searches = {"acc", "pid", "suid"};
    for (const QString& token : tokens) {
        const QString name = parameterName(token);
        // A token without a name passes as a value unless it starts like a parameter or is a web
        // call again. Refusing the latter also keeps Parse and TakeWebCall from calling each other
        // endlessly.
        if (name.isEmpty() ? token.startsWith('/') || token.startsWith('-') || isWebCall(token)
                           : !searches.contains(name))
            throw EUnknownParameter(token);
    }
}

}  // namespace

void TCommandLineParser::SetCommandLine(const QString& text) {
    FFoundParameters.clear();
    FPaths.clear();
    Parse(tokensOf(text));
}

void TCommandLineParser::Parse(const QStringList& tokens) {
    for (qsizetype i = 0; i < tokens.size();) {
        const QString& token = tokens[i];
        if (const QString name = parameterName(token); !name.isEmpty()) {
            i = TakeParameter(name, tokens, i + 1);
            continue;
        }
        // Tokens after a web call are not read, and TakeWebCall drops what was found before it.
        if (isWebCall(token)) return TakeWebCall(token);
        // Names were tested above, so "-pid" does not get here, but "-A1\A2" does. A single "-" is
        // looked up as a file.
        if (token.startsWith('-') && token.size() > 1)
            TakeLegacyAccessionNumbers(token);
        else if (QFileInfo::exists(token))
            FPaths.append(token);
        else
            throw EUnknownParameter(token);
        ++i;
    }
}

// Reads the values that follow a parameter's name. Returns the position of the next token.
qsizetype TCommandLineParser::TakeParameter(const QString& name, const QStringList& tokens, qsizetype next) {
    if (IsParamPresent(name)) throw EDuplicateParameter(name);
    // Creates the entry even for a switch, which is how IsParamPresent sees it.
    QStringList& values = FFoundParameters[name];
    const int most = knownParameters().value(name);
    if (most == 0) return next;
    if (next == tokens.size()) throw EMissingValue(name);
    // Values end at the next parameter name or at the end of the line. In "/pid", "12", "/app" the
    // position returned is that of "/app".
    for (; next < tokens.size() && parameterName(tokens[next]).isEmpty(); ++next) {
        const QString& value = tokens[next];
        if (name == "suid" && !OutsideNames::isValidUID(value)) throw EInvalidUID(value);
        if (values.size() == most) throw ETooManyValues(name);
        values.append(value);
        // Unlike loose paths, these are not checked for existence here.
        if (name == "load") FPaths.append(value);
    }
    return next;
}

void TCommandLineParser::TakeLegacyAccessionNumbers(const QString& token) {
    FFoundParameters["acc"] += token.mid(1).split('\\');
}

void TCommandLineParser::TakeWebCall(const QString& token) {
    TLogger* logger = TLogger::getInstance();
    logger->Log("A call from Larkspan has been received.");
    QString call = token;
    call.replace("%5C", "\\", Qt::CaseInsensitive);  // some browsers pass a backslash like this
    // "tessarocall: -A1\A2" becomes "tessarocall:", "A1", "A2", and the loop below turns the first
    // piece into "/acc".
    QStringList pieces = call.replace(" -", "\\").split('\\', Qt::SkipEmptyParts);
    for (QString& piece : pieces) {
        piece = piece.trimmed();
        if (piece.compare(webScheme, Qt::CaseInsensitive) == 0) piece = "/acc";
    }
    logger->Log("The Larkspan call has been reformatted to: " + pieces.join(' '));
    refuseAllButSearches(pieces);
    FFoundParameters.clear();
    FPaths.clear();
    Parse(pieces);
}

QString TCommandLineParser::MapAccNumbersToLegacyFormat() const {
    return IsParamPresent("acc") ? " -" + GetValues("acc").join('\\') : QString();
}
