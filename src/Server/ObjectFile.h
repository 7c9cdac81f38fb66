#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcostrma.h>

#include <QByteArray>
#include <QFile>
#include <string>

/// Gives a file a second name. Copies it where the disc allows none. False when neither is possible.
bool LinkFile(const std::string& file, const std::string& name);

/// Writes the bytes of a stream into a file, in large blocks. After a failure it ignores the rest, so that a
/// sender's object can be read to its end and the association goes on.
class BlockWriter : public DcmConsumer {
public:
    explicit BlockWriter(const std::string& path);

    OFBool good() const override { return OFTrue; }
    OFCondition status() const override { return EC_Normal; }
    OFBool isFlushed() const override { return m_block.isEmpty(); }
    offile_off_t avail() const override;
    offile_off_t write(const void* bytes, offile_off_t size) override;
    void flush() override;

    /// Copies `size` bytes from `source`. Fails also when that file has fewer.
    void Append(QFile& source, qint64 size);
    void Close();
    const std::string& Problem() const { return m_problem; }

private:
    QFile m_file;
    QByteArray m_block;
    std::string m_problem;
};

/// A stream that writes into a consumer, which belongs to the caller.
struct ConsumerStream : DcmOutputStream {
    explicit ConsumerStream(DcmConsumer& consumer) : DcmOutputStream(&consumer) {}
};

/// A new file that an object is written into, in place of a former one of this name. It knows whether the
/// complete object was written. The toolkit's own streams do not: on a full disc they lose the last bytes
/// without a word.
class ObjectFile : public DcmOutputStream {
public:
    explicit ObjectFile(const std::string& path);

    /// Writes the rest. Returns the system's reason when anything could not be written, else an empty text.
    const std::string& Close();

private:
    BlockWriter m_writer;
};
