/*
 * Limits what a person can enter into a field. FilterInput gives the field a validator, which
 * judges the whole text after a change, and for kinds with capitals an event filter that rewrites
 * keys before the field sees them. PasteWhatFits adds a filter that feeds the clipboard in one
 * character at a time, so that the same validator decides on each. These helpers are children of
 * the field or box and are deleted with it.
 */
#include "ui/InputFilters.h"

#include <QClipboard>
#include <QComboBox>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QValidator>
#include <algorithm>

namespace {

bool isTypographicQuote(QChar c) {
    const ushort code = c.unicode();
    return (code >= 145 && code <= 148) || code == 0x2018 || code == 0x2019 || code == 0x201C ||
           code == 0x201D;
}

bool allows(TInputKind kind, QChar c) {
    switch (kind) {
        case TInputKind::DicomText:
            return (c >= ' ' && c <= '~' && c != '\\') || isTypographicQuote(c);
        case TInputKind::Modalities:
            if (c == '\\') return true;
            [[fallthrough]];
        case TInputKind::AETitle:
            return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == ' ' ||
                   c == '_';
        // Text, LongString and ShortString end here and differ only in length. Port does not come
        // this far, as validate handles it before.
        default:
            return c >= ' ' && c != '\\' && c.unicode() != 127;
    }
}

bool hasCapitals(TInputKind kind) {
    return kind == TInputKind::AETitle || kind == TInputKind::Modalities;
}

qsizetype longest(TInputKind kind) {
    switch (kind) {
        case TInputKind::LongString:
            return 64;
        case TInputKind::ShortString:
        case TInputKind::AETitle:
            return 16;
        default:
            return std::numeric_limits<qsizetype>::max();
    }
}

// Refuses wrong input, after which Qt restores the former text.
class InputValidator : public QValidator {
public:
    InputValidator(TInputKind kind, QObject* parent) : QValidator(parent), m_kind(kind) {}

    State validate(QString& text, int&) const override {
        if (m_kind == TInputKind::Port) return validatePort(text);
        // An empty text has no character to refuse and is acceptable.
        const bool fits =
            text.size() <= longest(m_kind) &&
            std::all_of(text.begin(), text.end(), [this](QChar c) { return allows(m_kind, c); });
        return fits ? Acceptable : Invalid;
    }

private:
    static State validatePort(const QString& text) {
        // toUShort gives 0 for what is no number or is above 65535. The comparison with the number
        // written out again refuses "080" and "+80". Empty is Intermediate, so that the field can
        // be cleared while typing.
        const ushort port = text.toUShort();
        if (text.isEmpty()) return Intermediate;
        return port > 0 && text == QString::number(port) ? Acceptable : Invalid;
    }

    TInputKind m_kind;
};

// Turns typed letters into capitals.
class CapitalsFilter : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const auto* key = static_cast<QKeyEvent*>(event);
        const QString typed = key->text(), capital = typed.toUpper();
        // Lets through what is not a single small ASCII letter. The event sent below passes this
        // filter again and leaves here, as its text is already a capital; without that it would be
        // sent without end.
        if (typed == capital || typed.size() != 1 || typed[0] > '~') return false;
        QKeyEvent capitalKey(QEvent::KeyPress, key->key(), key->modifiers(), capital);
        QCoreApplication::sendEvent(watched, &capitalKey);
        // Swallows the original key, or the letter would be entered twice.
        return true;
    }
};

class PasteFilter : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        constexpr int longestPaste = 1000;
        // The cast is unchecked, so this filter may be installed on line edits only.
        auto* edit = static_cast<QLineEdit*>(watched);
        if (event->type() != QEvent::KeyPress || edit->isReadOnly() ||
            !static_cast<QKeyEvent*>(event)->matches(QKeySequence::Paste))
            return false;
        // A refused character leaves the text as it was and the next one is tried: a line break
        // after "PACS" is dropped and "PACS" goes in. The limit bounds the work for a large
        // clipboard.
        for (const QChar c : QGuiApplication::clipboard()->text().left(longestPaste)) edit->insert(c);
        return true;
    }
};

}  // namespace

void FilterInput(QLineEdit* edit, TInputKind kind) {
    edit->setValidator(new InputValidator(kind, edit));
    if (hasCapitals(kind)) edit->installEventFilter(new CapitalsFilter(edit));
}

void FilterInput(QComboBox* box, TInputKind kind) {
    FilterInput(box->lineEdit(), kind);
    // The box also gets the keys of its field.
    if (hasCapitals(kind)) box->installEventFilter(new CapitalsFilter(box));
}

void PasteWhatFits(QLineEdit* edit) {
    edit->installEventFilter(new PasteFilter(edit));
}
