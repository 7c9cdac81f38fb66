#pragma once

#include <compare>

/// Names a data element.
struct TTagArray {
    int Group = 0;
    int Element = 0;

    auto operator<=>(const TTagArray&) const = default;
};

/// The tag of a data element, in the form that SetTagString takes.
struct TTag {
    int Group = 0;
    int Element = 0;
};
