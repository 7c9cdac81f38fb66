#include "ui/language/TextRecorder.h"

#include <algorithm>

namespace {
TextRecorder* current = nullptr;
}

TextRecorder::TextRecorder() {
    current = this;
}

TextRecorder::~TextRecorder() {
    current = nullptr;
}

void TextRecorder::Note(const QString& section, const QString& key, const QString& english) {
    if (!current || std::none_of(english.begin(), english.end(), [](QChar c) { return c.isLetter(); }))
        return;
    QList<Text>& texts = current->m_sections[section];
    if (std::any_of(texts.begin(), texts.end(), [&key](const Text& text) { return text.Key == key; })) return;
    texts.append({key, QString(english).replace('\n', QLatin1String("*|*"))});
}
