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
    /// Places the window over the suggested pair of monitors. Asks before when there is a choice. True when
    /// the window covers the pair afterwards. Without a pair the window fills the monitor that it is on.
    static bool ApplyDualModeTo(TNyCustomForm& form);
    static void ApplySingleModeTo(TNyCustomForm& form);
    /// Shows the window over the suggested pair, without a question. False, and nothing changes, when there
    /// is none.
    static bool ShowOverPair(TNyCustomForm& form);

    /// With `pair`, whether the window covers the pair of monitors. Otherwise whether it is within one
    /// monitor.
    static bool Covers(const TNyCustomForm& form, bool pair);

    static bool HasPair();
    /// The index of the left one of two monitors of the same size that are side by side; -1 when there are no
    /// such two. Of several pairs the tallest is suggested, since diagnostic monitors are taller than others,
    /// and of equal ones the first.
    static int SuggestedPair(const QList<QRect>& monitors);
};
