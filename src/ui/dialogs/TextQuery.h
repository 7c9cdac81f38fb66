#pragma once

#include <QString>
#include <optional>

class QWidget;

struct TextQuery {
    QString caption, label, value;
    QString note = {};  ///< quiet text above the field, which says what the text is for
};

/// Asks for one line of text; nothing after Cancel.
std::optional<QString> AskText(QWidget* owner, const TextQuery& query);
