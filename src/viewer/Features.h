#pragma once

#include <QObject>
#include <memory>
#include <vector>

struct ViewerParts;

/// Makes the features of the window. Each of them owns its commands, dialogs and state, uses only `parts`,
/// and knows no other feature. The parts must outlive them.
std::vector<std::unique_ptr<QObject>> MakeFeatures(const ViewerParts& parts);
