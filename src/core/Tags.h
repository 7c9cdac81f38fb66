#pragma once

#include <compare>

/// Names a data element.
struct TTagArray {
    int Group = 0;
    int Element = 0;

    auto operator<=>(const TTagArray&) const = default;
};

/// The same pair as an object that a request carries along.
struct TTag {
    int Group = 0;
    int Element = 0;
};
