#pragma once

#include <QList>

#include "ui/PreparedAnswers.h"

/// The side of PreparedAnswers that the dialogs read.
struct PreparedAnswers::Script {
    QList<QMessageBox::StandardButton> buttons;
    QList<QStringList> files;
    QList<std::function<int(QDialog&)>> people;
    QStringList asked, details;
};
