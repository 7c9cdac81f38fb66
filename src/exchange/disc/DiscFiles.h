#pragma once

#include <QList>
#include <QString>

/// A file that a disc holds beside the studies: the read-me, the disc viewer or one of its files. A site can
/// replace shipped files by its own ones in Folders::siteDiscFiles().
struct DiscFile {
    QString source;
    QString target;  ///< path below the disc's root
};

/// The files that a disc gets beside the studies, for copying and for the estimate before it. Only the
/// read-me without `withViewer`, or when this installation has no disc viewer.
QList<DiscFile> DiscFiles(bool withViewer);
qint64 SizeOf(const QList<DiscFile>& files);
/// The disc viewer's file name in this list; empty when there is none.
QString ViewerAmong(const QList<DiscFile>& files);

/// The picture at the top of a disc's web pages: the site's own, else that of the product. Any thread.
class QImage;
QImage DiscBanner();
