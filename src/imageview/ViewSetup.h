#pragma once

#include <QList>

class TdView;
struct ReadingData;

/// Gives views the shared lists and the values of the settings. Call at each opening, since settings may have
/// changed.
void SetUpViews(const QList<TdView*>& views, ReadingData& data);

/// Takes colour and size of the texts from the settings.
void ApplyTextStyle(const QList<TdView*>& views);

/// Sizes the picture cache by the setting and the free memory.
void ApplyCacheSize(ReadingData& data);
/// The cache's size in MB: the setting, at most what is free, at least 100.
int ViewerCacheSize(int setting, int freeMegabytes);
