#pragma once

#include <compare>

/// Names a data element.
struct TTagArray {
    int Group = 0;
    int Element = 0;

    auto operator<=>(const TTagArray&) const = default;
};

/// A data element in the calls that read and write datasets.
struct TTag {
    int Group = 0;
    int Element = 0;
};
