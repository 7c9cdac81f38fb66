#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <functional>
#include <optional>
#include <string>

#include "Server/ObjectFile.h"
#include "codec/FileStructure.h"

/// How the server writes datasets whose pixels are not compressed.
struct StoredForm {
    E_TransferSyntax syntax = EXS_Unknown;  ///< unknown: each object keeps its own
    E_EncodingType lengths = EET_ExplicitLength;
    E_GrpLenEncoding groupLengths = EGL_recalcGL;
    /// Whether a dataset has this form already.
    std::function<bool(const FileStructure::Form&)> isMet;
};

/// Writes an object into a new file while it arrives. The header is held until the pixels begin, and then
/// written in the form that the server stores, so that everything is written only once. Objects with
/// compressed pixels, with a damaged or very long header, or with anything behind the pixels are written as
/// they come. If the settings want another form, they are encoded anew afterwards.
class ArrivingObject : private DcmConsumer {
public:
    /// Writes the file header for a dataset of this syntax.
    using FileHeader = std::function<void(DcmOutputStream&, E_TransferSyntax)>;

    /// Without a `form` the object is written as it comes.
    ArrivingObject(const std::string& path, E_TransferSyntax received, const std::optional<StoredForm>& form,
                   FileHeader fileHeader);

    /// Takes the dataset's bytes.
    DcmOutputStream& Stream() { return m_stream; }
    /// Call after the last byte. Returns the system's reason when anything could not be written, else an
    /// empty text.
    const std::string& Close();
    /// After Close: whether the dataset came in another form and was written in the wanted one.
    bool IsReformed() const { return m_isReformed; }

private:
    enum class Phase { Header, Pixels, Unchanged };

    OFBool good() const override { return OFTrue; }
    OFCondition status() const override { return EC_Normal; }
    OFBool isFlushed() const override { return OFTrue; }
    offile_off_t avail() const override { return m_file->avail(); }
    offile_off_t write(const void* bytes, offile_off_t size) override;
    void flush() override {}

    void take(const char* bytes, qsizetype size);
    void lookForPixels();
    void beginPixels(qsizetype position);
    bool reform(qsizetype size, quint32 pixelGroupSize);
    void writeFileHeader(E_TransferSyntax syntax);
    void writeUnchanged();
    void takeBack();
    void put(const QByteArray& bytes) { m_file->write(bytes.constData(), bytes.size()); }

    const QString m_path;
    std::optional<BlockWriter> m_file;
    ConsumerStream m_stream;
    const E_TransferSyntax m_received, m_target;
    const StoredForm m_form;
    const FileHeader m_fileHeader;
    Phase m_phase = Phase::Header;
    QByteArray m_held;                       ///< the header as it came, up to the first pixel
    qsizetype m_searched = 0;                ///< bytes of m_held that were searched for the pixels
    int m_mistaken = 0;                      ///< how often something else looked like the pixels
    quint32 m_pixels = 0, m_pixelsLeft = 0;  ///< bytes of the pixels, and those still to come
    bool m_isReformed = false;
};
