/*
 * Keeps the answers of tests as a stack: each object puts a new script on top, and its destructor
 * brings back the one before.
 */
#include "ui/PreparedAnswers.h"

#include "ui/AnswerScript.h"

namespace {
PreparedAnswers::Script* current = nullptr;
}

PreparedAnswers::PreparedAnswers() : m_before(current) {
    current = new Script;
}

// Objects must end in the reverse order of their making, since this deletes the script on top,
// whichever object made it.
PreparedAnswers::~PreparedAnswers() {
    delete current;
    current = m_before;
}

PreparedAnswers& PreparedAnswers::Press(QMessageBox::StandardButton button) {
    current->buttons << button;
    return *this;
}

PreparedAnswers& PreparedAnswers::Choose(const QStringList& files) {
    current->files << files;
    return *this;
}

PreparedAnswers& PreparedAnswers::Use(std::function<int(QDialog&)> person) {
    current->people << std::move(person);
    return *this;
}

QStringList PreparedAnswers::Asked() const {
    return current->asked;
}

QStringList PreparedAnswers::Details() const {
    return current->details;
}

PreparedAnswers::Script* PreparedAnswers::Current() {
    return current;
}
