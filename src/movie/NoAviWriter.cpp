/*
 * Answers no to both queries and throws from the constructor, so there is no object on which Add
 * or Finish could run.
 */
#include "core/Error.h"
#include "movie/AviWriter.h"

struct AviWriter::Streams {};

bool AviWriter::CanWrite() {
    return false;
}
bool AviWriter::IsAvailable(Compressor) {
    return false;
}
AviWriter::AviWriter(const QString& fileName, const Options& options)
    : m_fileName(fileName), m_options(options) {
    throw Error("This program writes no movies");
}
AviWriter::~AviWriter() = default;
void AviWriter::Add(const QImage&) {}
void AviWriter::Finish() {}
