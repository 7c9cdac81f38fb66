#pragma once

#include <QList>

class TdView;
struct ReadingData;

/// Gives views the shared lists and what the settings say. Call at each opening: settings may have changed.
void SetUpViews(const QList<TdView*>& views, ReadingData& data);

/// Colour and size of the texts, as the settings say now.
void ApplyTextStyle(const QList<TdView*>& views);

/// Sizes the picture cache by the setting and the free memory.
void ApplyCacheSize(ReadingData& data);
/// The cache's size in MB: the setting, at most what is free, at least 100.
int ViewerCacheSize(int setting, int freeMegabytes);
