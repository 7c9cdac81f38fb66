#pragma once

class ViewPool;
struct ReadingData;

/// Gives all views the shared lists and what the settings say. At each opening.
void InitViews(ViewPool& pool, ReadingData& data);

/// Colour and size of the texts in all views, as the settings say now.
void ApplyTextStyle(ViewPool& pool);

/// Sizes the picture cache by the setting and the free memory.
void ApplyViewerCacheSize(ReadingData& data);
/// The cache's size in MB: the setting, at most what is free, at least 100.
int ViewerCacheSize(int setting, int freeMegabytes);
