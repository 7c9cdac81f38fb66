/*
 * Collects the English texts in whichever recorder was constructed last; Note reaches it through
 * one global pointer and does nothing while that is null.
 */
#include "ui/language/TextRecorder.h"

#include <algorithm>
#include <atomic>
#include <mutex>

namespace {
std::atomic<TextRecorder*> current = nullptr;
std::mutex recording;
}  // namespace

TextRecorder::TextRecorder() {
    current = this;
}

TextRecorder::~TextRecorder() {
    current = nullptr;
}

void TextRecorder::Note(const QString& section, const QString& key, const QString& english) {
    TextRecorder* recorder = current;
    if (!recorder || std::none_of(english.begin(), english.end(), [](QChar c) { return c.isLetter(); }))
        return;
    const std::lock_guard lock(recording);
    QList<Text>& texts = recorder->m_sections[section];
    // A key noted again in the same section is dropped, so its first English text stays.
    if (std::any_of(texts.begin(), texts.end(), [&key](const Text& text) { return text.Key == key; })) return;
    texts.append({key, QString(english).replace('\n', QLatin1String("*|*"))});
}
