#pragma once

#include <QList>
#include <QString>

/// What a disc carries beside the studies: the read-me, the disc viewer and what this needs. One list for the
/// copying and for the estimate before it. Site files in the shared data folder "Pellam" go before the
/// shipped ones.
struct DiscFile {
    QString source;
    QString target;  ///< below the disc's root
};

/// Without a viewer in this installation only the read-me is left.
QList<DiscFile> DiscFiles(bool withViewer);
qint64 SizeOf(const QList<DiscFile>& files);
/// The disc viewer among them, as the disc has it; empty when there is none.
QString ViewerAmong(const QList<DiscFile>& files);

/// The picture above the pages: the site's own, else that of the product. Any thread.
class QImage;
QImage DiscBanner();
