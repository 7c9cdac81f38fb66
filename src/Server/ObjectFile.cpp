#include "Server/ObjectFile.h"

namespace {

constexpr int blockSize = 256 * 1024;

}  // namespace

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
    if (m_block.size() + size > blockSize) flush();
    if (size >= blockSize)
        put(text, size);
    else
        m_block.append(text, size);
    return size;
}

void BlockWriter::flush() {
    put(m_block.constData(), m_block.size());
    m_block.resize(0);
}

void BlockWriter::put(const char* bytes, qint64 size) {
    while (size > 0 && m_problem.empty()) {
        const qint64 written = m_file.write(bytes, size);
        if (written <= 0) m_problem = m_file.errorString().toStdString();
        bytes += written;
        size -= written;
    }
}

void BlockWriter::Close() {
    flush();
    m_file.close();
}

ObjectFile::ObjectFile(const std::string& path) : DcmOutputStream(&m_writer), m_writer(path) {}

const std::string& ObjectFile::Close() {
    flush();
    m_writer.Close();
    return m_writer.Problem();
}
