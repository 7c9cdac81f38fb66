/*
 * Splits a typed recipients' field into names and addresses, and checks the form of an address
 * without asking a server. ReadMailAddresses lets wordsOf cut the text into plain, quoted and
 * bracketed words, then gathers words as a possible name until brackets or a plain word with an
 * "@" settle what they were. Reading refuses nothing: a stray word lands in the address field,
 * where IsValidEmailAddress, a state machine fed one character at a time, turns it down.
 */
#include "exchange/mail/MailAddresses.h"

#include <algorithm>

#include "core/Texts.h"

namespace {

bool isSeparator(QChar c) {
    return c == ',' || c == ';' || c.isSpace();
}

/// A piece of a recipients' field.
struct Word {
    enum Kind { Plain, Quoted, Bracketed } kind;
    QString text;
};

// Returns the end of the quoted text that begins at `begin`. A quotation mark inside is doubled or has a
// backslash.
qsizetype endOfQuote(const QString& text, qsizetype begin) {
    // Without a closing mark the result is text.size(), so a caller that goes on at the result
    // plus one can stand one past the end.
    for (qsizetype i = begin + 1; i < text.size(); ++i) {
        if (text[i] == '\\')
            ++i;
        else if (text[i] == '"' && text.mid(i, 2) == "\"\"")
            ++i;
        else if (text[i] == '"')
            return i;
    }
    return text.size();
}

QString withoutQuotes(QString text) {
    text = text.mid(1);
    if (text.endsWith('"')) text.chop(1);
    // Both spellings of an inner mark become one: "Berg ""Tom""" turns into Berg "Tom".
    return text.replace("\"\"", "\"").replace("\\\"", "\"").replace("\\\\", "\\");
}

QList<Word> wordsOf(const QString& text) {
    QList<Word> words;
    for (qsizetype i = 0; i < text.size();) {
        if (isSeparator(text[i])) {
            ++i;
            continue;
        }
        const qsizetype begin = i;
        if (text[i] == '<') {
            while (i < text.size() && text[i] != '>') i = text[i] == '"' ? endOfQuote(text, i) + 1 : i + 1;
            // Without a ">" the piece reaches to the end of the text, since mid() cuts a length
            // that is too great.
            words.append({Word::Bracketed, text.mid(begin + 1, i - begin - 1)});
            ++i;
            continue;
        }
        // An address can have quotation marks, too: "thomas berg"@harbour.example
        while (i < text.size() && !isSeparator(text[i]) && text[i] != '<')
            i = text[i] == '"' ? endOfQuote(text, i) + 1 : i + 1;
        const QString word = text.mid(begin, i - begin);
        // Quoted means that the quotation ends with the word, or not at all. In "thomas
        // berg"@harbour.example it ends at index 12 of 29 characters, so the word stays Plain and
        // keeps the marks that the address check needs.
        const bool isQuoted = word.startsWith('"') && endOfQuote(word, 0) >= word.size() - 1;
        words.append({isQuoted ? Word::Quoted : Word::Plain, isQuoted ? withoutQuotes(word) : word});
    }
    return words;
}

}  // namespace

QList<MailAddress> ReadMailAddresses(const QString& text) {
    QList<MailAddress> addresses;
    QStringList name;  // the words so far: a name, when an address in brackets follows
    const auto flush = [&] {
        for (const QString& word : std::as_const(name)) addresses.append({{}, word});
        name.clear();
    };
    for (const Word& word : wordsOf(text)) {
        if (word.kind == Word::Bracketed) {
            // The text in brackets is shorter than the whole, so the recursion ends. Names found
            // inside are dropped in favour of the one in front.
            const QList<MailAddress> inside = ReadMailAddresses(word.text);
            for (const MailAddress& one : inside) addresses.append({name.join(' '), one.address});
            // Empty brackets still give an entry, so that "Board <>" fails the check instead of
            // vanishing.
            if (inside.isEmpty()) addresses.append({name.join(' '), {}});
            name.clear();
        } else if (word.kind == Word::Plain && word.text.contains('@')) {
            flush();
            addresses.append({{}, word.text});
        } else {
            name << word.text;
        }
    }
    flush();
    return addresses;
}

bool AreValidAddresses(const QList<MailAddress>& addresses) {
    // all_of is true for an empty list, hence the test in front.
    return !addresses.isEmpty() && std::all_of(addresses.begin(), addresses.end(), [](const auto& one) {
        return IsValidEmailAddress(one.address);
    });
}

QString FormatAddress(const QString& name, const QString& address) {
    const QString shown = name.trimmed();
    if (shown.isEmpty() || address.isEmpty()) return address;
    return DoubleQuotedStr(shown) + " <" + address + '>';
}

// ------------------------------------------------------------------------------------- the address check

namespace {

bool isLetter(char16_t c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

bool isLetterOrDigit(char16_t c) {
    return isLetter(c) || (c >= '0' && c <= '9');
}

bool isAtom(char16_t c) {
    // Lets in Latin-1 letters such as "ä", but nothing beyond 255. Letters of the domain must be
    // ASCII, see isLetterOrDigit.
    return c > 32 && c <= 255 && c != 127 && !QStringView(u"\"(),./:;<>@[\\]").contains(QChar(c));
}

bool isQuotedText(char16_t c) {
    return c >= 32 && c <= 255 && c != '"' && c != '\\';
}

enum class State {
    Begin,
    Atom,
    QuotedText,
    QuotedChar,
    Quote,
    LocalPeriod,
    ExpectingSubdomain,
    Subdomain,
    Hyphen,
    Refused
};

State next(State state, char16_t c) {
    switch (state) {
        case State::Begin:
        case State::LocalPeriod:
            return isAtom(c) ? State::Atom : c == '"' ? State::QuotedText : State::Refused;
        case State::Atom:
        case State::Quote:
            if (c == '@') return State::ExpectingSubdomain;
            if (c == '.') return State::LocalPeriod;
            // Behind a closing quotation mark nothing but "@" or "." may follow.
            return state == State::Atom && isAtom(c) ? State::Atom : State::Refused;
        case State::QuotedText:
            if (c == '\\') return State::QuotedChar;
            if (c == '"') return State::Quote;
            return isQuotedText(c) ? State::QuotedText : State::Refused;
        case State::QuotedChar:
            return State::QuotedText;
        case State::ExpectingSubdomain:
            return isLetterOrDigit(c) ? State::Subdomain : State::Refused;
        case State::Subdomain:
            if (c == '.') return State::ExpectingSubdomain;
            [[fallthrough]];
        case State::Hyphen:
            // Hyphen has no way to a period, so "a-.example" is refused while "a-b.example"
            // passes.
            return c == '-' ? State::Hyphen : isLetterOrDigit(c) ? State::Subdomain : State::Refused;
        case State::Refused:
            break;
    }
    return State::Refused;
}

}  // namespace

bool IsValidEmailAddress(const QString& text) {
    State state = State::Begin;
    int subdomains = 1;
    for (const QChar c : text) {
        const State before = std::exchange(state, next(state, c.unicode()));
        if (before == State::Subdomain && state == State::ExpectingSubdomain) ++subdomains;
    }
    // The end state matters as well: a last period or hyphen leaves ExpectingSubdomain or Hyphen,
    // and an empty text leaves Begin.
    return state == State::Subdomain && subdomains >= 2;
}
