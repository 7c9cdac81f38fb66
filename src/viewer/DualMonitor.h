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
    /// Places the window over the first pair of monitors of the same size that are side by side. Asks before
    /// when there is a choice. True when the window covers the pair afterwards. Without a pair the window
    /// fills the monitor that it is on.
    static bool ApplyDualModeTo(TNyCustomForm& form);
    static void ApplySingleModeTo(TNyCustomForm& form);
    /// Shows the window over the first pair of monitors, without a question. False, and nothing changes, when
    /// there is none.
    static bool ShowOverPair(TNyCustomForm& form);

    /// With `pair`, whether the window covers the pair of monitors. Otherwise whether it is within one
    /// monitor.
    static bool Covers(const TNyCustomForm& form, bool pair);

    static bool HasPair();
    /// The index of the left monitor of the first pair; -1 when there is no pair.
    static int SuggestedPair(const QList<QRect>& monitors);
};
