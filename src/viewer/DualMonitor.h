#pragma once

#include <QList>
#include <QRect>

#include "ui/NyForm.h"

/// Asks which monitors to use when there is a choice.
class TDualModeDialog : public TNyCustomForm {
    Q_OBJECT
public:
    enum Result { UseActiveDisplay = 2, UseSuggestedDisplays = 3 };
    explicit TDualModeDialog(QWidget* AOwner = nullptr);
};

/// Places a window on one monitor, or over two of the same size that are side by side.
class TDualMonitorHandler {
public:
    /// True when the window spans two monitors afterwards. Without such a pair it fills the one it is on.
    static bool ApplyDualModeTo(TNyCustomForm& form);
    static void ApplySingleModeTo(TNyCustomForm& form);
    /// Shows the window over the first pair of monitors, without a question. False, and nothing changes, when
    /// there is none.
    static bool ShowOverPair(TNyCustomForm& form);

    /// Whether the window covers the pair of monitors or, without `pair`, is within one monitor.
    static bool Covers(const TNyCustomForm& form, bool pair);

    static bool HasPair();
    /// The left monitor of the first pair; -1 when there is none.
    static int SuggestedPair(const QList<QRect>& monitors);
};
