#pragma once

#include <QImage>
#include <QString>
#include <memory>

/// Writes an AVI file, frame by frame. It gets its name when it is complete; a file of that name stays until
/// then, and when anything fails. Operations throw Error. One thread at a time.
class AviWriter {
public:
    enum Compressor { Uncompressed, Cinepak, Video1 };

    /// Whether this program writes movies at all.
    static bool CanWrite();
    /// Whether this computer's libraries can compress so.
    static bool IsAvailable(Compressor compressor);

    struct Options {
        QSize size;  ///< sides that 4 divides
        int frameTimeMs = 1000;
        Compressor compressor = Uncompressed;
        bool grey = false;
    };
    AviWriter(const QString& fileName, const Options& options);
    ~AviWriter();
    AviWriter(const AviWriter&) = delete;
    AviWriter& operator=(const AviWriter&) = delete;

    /// Brought to the size of the video.
    void Add(const QImage& frame);
    void Finish();

private:
    struct Streams;
    void Encode(bool atEnd);

    const QString m_fileName;
    const Options m_options;
    std::unique_ptr<Streams> m_streams;
};
