#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QImage>
#include <QList>
#include <QRectF>
#include <QSizeF>
#include <QString>
#include <memory>

/// A PDF document. Its reader is a module that is loaded with the first document: few studies have one, and
/// from a disc it takes a second. Each document belongs to one thread at a time.
class PdfFile {
public:
    enum class State { Whole, Locked, Damaged };
    struct Attachment {
        QString name;
        QByteArray content;
    };

    /// Opens a document. Null when the content is no PDF document or needs a password.
    static std::shared_ptr<const PdfFile> Open(const QByteArray& content);
    /// Whether everybody can read the document, with all its pages. Any thread.
    static State Check(const QByteArray& content);

    virtual ~PdfFile() = default;
    PdfFile(const PdfFile&) = delete;
    PdfFile& operator=(const PdfFile&) = delete;

    virtual int PageCount() const = 0;
    /// The size of a page in points; empty for a page that cannot be read.
    virtual QSizeF PageSize(int page) const = 0;
    /// Draws a page, turned clockwise by `quarters`. `part` is in pixels of the complete turned page; empty
    /// draws all of it.
    virtual QImage Draw(int page, double dpi, const QRect& part = {}, int quarters = 0) const = 0;
    /// The text in a part of the page. `part` is in points.
    virtual QString TextIn(int page, const QRectF& part) const = 0;
    virtual QList<Attachment> Attachments() const = 0;
    /// A property of the document, such as "Author" or "Title"; with Date() such as "CreationDate".
    virtual QString Info(const QString& key) const = 0;
    virtual QDateTime Date(const QString& key) const = 0;

protected:
    PdfFile() = default;
};
