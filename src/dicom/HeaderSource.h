#pragma once

#include <QByteArray>
#include <QFile>
#include <memory>

/// The bytes that a header is parsed from: a file, read in windows so that pixel data are never touched, an
/// image in memory, or a deflated dataset, inflated as far as the parser comes.
class HeaderSource {
public:
    virtual ~HeaderSource() = default;

    /// The bytes from position on, valid until the next call; null when the source ends before.
    const uchar* At(qint64 position, qint64 length) {
        if (position >= m_start && position + length <= m_start + m_length)
            return m_bytes + (position - m_start);
        return Load(position, length);
    }
    /// Whether the source holds that many bytes from position on; reads nothing of a file.
    virtual bool Holds(qint64 position, qint64 length) = 0;
    /// Whether the source's end is only known by inflating everything before it.
    virtual bool IsInflated() const { return false; }
    /// Whether to read more bytes than asked for. Off while the reader jumps from one piece of pixel data to
    /// the next.
    void SetReadsAhead(bool on) { m_readsAhead = on; }

protected:
    bool ReadsAhead() const { return m_readsAhead; }
    virtual const uchar* Load(qint64 position, qint64 length) = 0;
    void SetWindow(const uchar* bytes, qint64 start, qint64 length) {
        m_bytes = bytes;
        m_start = start;
        m_length = length;
    }

private:
    const uchar* m_bytes = nullptr;
    qint64 m_start = 0;
    qint64 m_length = 0;
    bool m_readsAhead = true;
};

class FileSource : public HeaderSource {
public:
    explicit FileSource(const QString& fileName);
    bool IsOpen() const { return m_file.isOpen(); }
    bool Holds(qint64 position, qint64 length) override { return length <= m_size - position; }

protected:
    const uchar* Load(qint64 position, qint64 length) override;

private:
    QFile m_file;
    qint64 m_size = 0;
    QByteArray m_window;
};

class MemorySource : public HeaderSource {
public:
    explicit MemorySource(const QByteArray& image);
    bool Holds(qint64 position, qint64 length) override { return length <= m_image.size() - position; }

protected:
    const uchar* Load(qint64, qint64) override { return nullptr; }

private:
    QByteArray m_image;
};

/// A deflated dataset. Positions count from the first inflated byte.
class InflatingSource : public HeaderSource {
public:
    /// The deflated bytes begin at this position of the packed source, which must outlive this object.
    InflatingSource(HeaderSource& packed, qint64 position);
    ~InflatingSource() override;
    bool Holds(qint64 position, qint64 length) override { return At(position, length) != nullptr; }
    bool IsInflated() const override { return true; }

protected:
    const uchar* Load(qint64 position, qint64 length) override;

private:
    bool InflateMore();

    struct Stream;
    std::unique_ptr<Stream> m_stream;
    HeaderSource& m_packed;
    qint64 m_position;
    QByteArray m_bytes;
};
