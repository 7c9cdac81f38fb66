/*
 * Collects the bytes of a stream in memory and writes them to a file in blocks of 256 KiB. The
 * first failure is kept as a text and ends further writing, though bytes are still accepted, so
 * the outcome is known only after Close.
 */
#include "Server/ObjectFile.h"

#include <algorithm>
#include <filesystem>

#include "platform/DurableFiles.h"

namespace {

constexpr int blockSize = 256 * 1024;

}  // namespace

bool LinkFile(const std::string& file, const std::string& name) {
    std::error_code error;
    std::filesystem::create_hard_link(file, name, error);
    // Replaces the link's error with its own. An existing `name` makes both attempts fail.
    if (error) std::filesystem::copy_file(file, name, error);
    return !error;
}

BlockWriter::BlockWriter(const std::string& path) : m_file(QString::fromStdString(path)) {
    if (!m_file.open(QIODevice::WriteOnly | QIODevice::Truncate | QIODevice::Unbuffered))
        m_problem = m_file.errorString().toStdString();
    m_block.reserve(blockSize);
}

offile_off_t BlockWriter::avail() const {
    return blockSize;
}

offile_off_t BlockWriter::write(const void* bytes, offile_off_t size) {
    const char* const text = static_cast<const char*>(bytes);
    // 600 KiB into an empty block cause two flushes and leave 88 KiB waiting.
    for (offile_off_t taken = 0; taken < size;) {
        const offile_off_t part = std::min<offile_off_t>(size - taken, blockSize - m_block.size());
        m_block.append(text + taken, part);
        taken += part;
        if (m_block.size() == blockSize) flush();
    }
    return size;
}

void BlockWriter::flush() {
    const qint64 start = m_file.pos();
    for (qint64 done = 0; done < m_block.size() && m_problem.empty();) {
        const qint64 written = m_file.write(m_block.constData() + done, m_block.size() - done);
        if (written <= 0) m_problem = m_file.errorString().toStdString();
        done += written;
    }
    // Starts writing to the disc while the sender is still sending.
    if (m_problem.empty()) DurableFiles::beginWriteOut(m_file.handle(), start, m_block.size());
    // Also needed after a failure: with a full block, `part` would stay 0 and write() would never
    // end.
    m_block.resize(0);
}

void BlockWriter::Append(QFile& source, qint64 size) {
    while (size > 0 && m_problem.empty()) {
        const QByteArray block = source.read(std::min<qint64>(size, blockSize));
        if (block.isEmpty()) m_problem = source.errorString().toStdString();
        write(block.constData(), block.size());
        size -= block.size();
    }
}

void BlockWriter::Close() {
    flush();
    m_file.close();
}

// The base is constructed before m_writer, so it may only keep the pointer here.
ObjectFile::ObjectFile(const std::string& path) : DcmOutputStream(&m_writer), m_writer(path) {}

const std::string& ObjectFile::Close() {
    // Must come first, as it can still hand bytes to the writer.
    flush();
    m_writer.Close();
    return m_writer.Problem();
}
