#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>
#include <dcmtk/oflog/loglevel.h>

#include <functional>
#include <string>
#include <vector>

#include "codec/FileStructure.h"
#include "codec/FrameLayout.h"

/// Pixel codecs of the process, and the one way to change how an object's pixels are coded.
namespace Codecs {

/// Registers all decoders and encoders: JPEG, JPEG-LS, RLE, JPEG 2000. Converted objects keep their SOP
/// Instance UID and SOP class. Also lets known elements that a converter has marked as "UN" be read as what
/// they are, UIDs among them. Call it before the first thread that reads objects; a second call does nothing.
void registerAll();
/// Removes all decoders and encoders. No thread may read or convert pixels any more.
void cleanup();

struct ConversionOptions {
    int jpegQuality = 90;    ///< 1 to 100, for the lossy JPEG syntaxes
    int jpeg2000Ratio = 10;  // 1 to 1000, for "JPEG 2000 (Lossless or Lossy)"
    /// Gets a line for each step, with a level of dcmtk::log4cplus; callers add their prefix and logger.
    std::function<void(dcmtk::log4cplus::LogLevel, const std::string&)> log;
};

/// Reads a file after the structure check. Large values stay in the file until they are asked for.
/// acceptDamaged: a file that the check calls Damaged is accepted as DCMTK reads it, others are still
/// refused. The condition's text says what is wrong with a refused file.
OFCondition loadFile(DcmFileFormat& file, const std::string& path, bool acceptDamaged = false);
/// Reads a file whose structure has already been checked.
OFCondition loadFile(DcmFileFormat& file, const std::string& path, const FileStructure::Result& structure,
                     bool acceptDamaged);

/// Reads a dataset that came over the network, with loadFile's guard against deep nesting.
OFCondition readDataset(DcmDataset& dataset, const void* bytes, std::size_t size, E_TransferSyntax syntax);

/// Whether the object may be written in this syntax. An object without pixels gets no new compressed syntax:
/// other systems refuse a report or a plan that claims to be a compressed image.
bool suits(DcmDataset& dataset, E_TransferSyntax syntax);

/// Brings the object's pixels into the target syntax; from one compressed syntax to another by way of
/// explicit little endian. Only the new representation is kept. After a failure the object is as it was
/// before, its original pixels included. Never throws.
OFCondition convert(DcmFileFormat& file, E_TransferSyntax target, const ConversionOptions& options = {});

/// Marks an object whose pixels were converted on their way to another system. With a `newInstanceUid` it
/// gets this UID and a reference to its source, otherwise it keeps its own UID. `toSecondaryCapture` makes it
/// a Secondary Capture.
OFCondition markConverted(DcmDataset& dataset, const std::string& newInstanceUid, bool toSecondaryCapture);
/// The UIDs of the object that markConverted made this copy from, and of that object's own predecessors.
/// Empty for any other object.
std::vector<std::string> predecessorsOf(DcmDataset& dataset);

/// Reads the elements that describe the pixels, for FrameLayout::check.
FrameHeader readFrameHeader(DcmItem& dataset);

}  // namespace Codecs
