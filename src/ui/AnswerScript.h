#pragma once

#include <QList>

#include "ui/PreparedAnswers.h"

/// The prepared answers, as dialogs read them.
struct PreparedAnswers::Script {
    QList<QMessageBox::StandardButton> buttons;
    QList<QStringList> files;
    QList<std::function<int(QDialog&)>> people;
    QStringList asked, details;
};
