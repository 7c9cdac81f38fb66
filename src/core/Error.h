#pragma once

#include <QString>
#include <stdexcept>

/// What the suite throws: an exception whose text can hold any character. what() is its UTF-8 form.
class Error : public std::runtime_error {
public:
    explicit Error(const QString& message) : std::runtime_error(message.toStdString()) {}

    QString Message() const { return QString::fromUtf8(what()); }
};
