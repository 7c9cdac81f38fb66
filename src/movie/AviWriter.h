#pragma once

#include <QImage>
#include <QString>
#include <memory>

/// Writes an AVI file, frame by frame. An older file of that name is replaced when the new one is complete,
/// and stays when anything fails. Operations throw Error. One thread at a time.
class AviWriter {
public:
    enum Compressor { Uncompressed, Cinepak, Video1 };

    /// Whether this program writes movies at all.
    static bool CanWrite();
    /// Whether this computer's libraries have this compressor.
    static bool IsAvailable(Compressor compressor);

    struct Options {
        QSize size;  ///< width and height are multiples of 4
        int frameTimeMs = 1000;
        Compressor compressor = Uncompressed;
        bool grey = false;
    };
    AviWriter(const QString& fileName, const Options& options);
    ~AviWriter();
    AviWriter(const AviWriter&) = delete;
    AviWriter& operator=(const AviWriter&) = delete;

    /// Adds a frame, scaled to the size of the video.
    void Add(const QImage& frame);
    void Finish();

private:
    struct Streams;
    void Encode(bool atEnd);

    const QString m_fileName;
    const Options m_options;
    std::unique_ptr<Streams> m_streams;
};
