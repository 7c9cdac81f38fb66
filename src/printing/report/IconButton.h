#pragma once

#include <QToolButton>

#include "ui/Icons.h"

/// A button of the report writer, with an icon alone. Its hint names it.
inline QToolButton* MakeIconButton(const char* name, const char* icon, const QString& hint) {
    auto* button = new QToolButton;
    button->setObjectName(name);
    button->setIcon(NyIcon(icon));
    button->setToolTip(hint);
    button->setAccessibleName(hint);
    button->setAutoRaise(true);
    return button;
}
