#pragma once

#include <QString>

/// Whether objects of this class hold several frames that are addressed one by one.
bool IsMultiFrameSOPClass(const QString& sopClassUid);
/// Whether objects of this class are structured reports, or built like them.
bool IsSRSOPClass(const QString& sopClassUid);
