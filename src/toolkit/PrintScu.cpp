/*
 * Prints an image by a fixed conversation with a film printer. The setters only collect values in
 * three data sets, for session, film and image, and Print sends them. It loads the image first,
 * then opens an association and runs the steps in order, each using UIDs that an earlier one took
 * from the printer's answers. When a step ends with a refused value, optional values are removed
 * and the whole conversation starts again on a new association.
 */
#include "toolkit/PrintScu.h"

#include "codec/Codecs.h"
#include "toolkit/Logging.h"
#include "toolkit/Texts.h"

namespace {

constexpr std::size_t longestHost = 100;
// The value by which a caller leaves a density out.
constexpr std::uint16_t noDensity = 65535;

// An empty text leaves the element out altogether, so the printer uses its own default instead of
// receiving an empty value.
void put(DcmDataset& dataset, const DcmTagKey& tag, const char16_t* value) {
    const std::string text = fromCaller(value);
    if (!text.empty()) dataset.putAndInsertString(tag, text.c_str());
}

void putDensity(DcmDataset& dataset, const DcmTagKey& tag, std::uint16_t value) {
    if (value != noDensity) dataset.putAndInsertUint16(tag, value);
}

void putReference(DcmItem& item, const char* sopClass, const std::string& instance) {
    item.putAndInsertString(DCM_ReferencedSOPClassUID, sopClass);
    item.putAndInsertString(DCM_ReferencedSOPInstanceUID, instance.c_str());
}

// The values that a printer has to accept, in the order in which a message names them.
const std::pair<DcmTagKey, const char*> needed[] = {
    {DCM_NumberOfCopies, "copies"},
    {DCM_FilmSizeID, "film size"},
    {DCM_FilmOrientation, "orientation"},
    {DCM_RequestedImageSize, "image size"},
    {DCM_RequestedDecimateCropBehavior, "decimate/crop behavior"}};

// Lists what was sent, since the status alone does not tell which value was refused. A session
// with two copies gives "copies 2"; a film gives its size and orientation, such as "film size
// 8INX10IN, orientation PORTRAIT". Elements that are absent or empty are passed over.
std::string valuesIn(DcmItem& sent) {
    std::string values;
    for (const auto& [tag, name] : needed) {
        OFString value;
        if (sent.findAndGetOFString(tag, value).good() && !value.empty())
            values += (values.empty() ? "" : ", ") + std::string(name) + ' ' + value.c_str();
    }
    return values;
}

// Whether an attribute or its value is refused. Also true when the printer would go on without it, since the
// film would not be the one asked for.
bool isValueRefused(std::uint16_t status) {
    // In DICOM the first two are failures and the last two are warnings, with which the printer
    // would carry on.
    return status == 0x0105 || status == 0x0106 || status == 0x0107 || status == 0x0116;
}

bool isMadeSmaller(std::uint16_t status) {
    return status == 0xB604 || status == 0xB60A;
}

bool explain(Request& request, std::string reason, const PrinterMessages::Answer& answer) {
    if (!answer.comment.empty()) reason += " (" + answer.comment + ")";
    return request.fail(reason, answer.status);
}

// Without an answer the result is false and no reason is added, since the exchange that failed has
// already given one. Inside the class this function needs the leading "::", as the member of the
// same name hides it.
bool judge(Request& request, const std::optional<PrinterMessages::Answer>& answer) {
    return answer && (isDone(answer->status) || explain(request, statusWords(answer->status), *answer));
}

}  // namespace

bool PrintScu::SetAbstractSyntax(const char16_t* syntaxUid) {
    m_abstractSyntax = fromCaller(syntaxUid);
    return true;
}

bool PrintScu::UsePrinterSopBeforePrint(bool usePrinterSop) {
    m_asksPrinter = usePrinterSop;
    return true;
}

bool PrintScu::SetFilmSession(const char16_t* numberOfCopies, const char16_t* printPriority,
                              const char16_t* mediumType, const char16_t* filmDestination) {
    // Each call starts from nothing, so values of an earlier call do not remain. This also brings
    // back the optional values that a second attempt has removed.
    m_session.clear();
    put(m_session, DCM_NumberOfCopies, numberOfCopies);
    put(m_session, DCM_PrintPriority, printPriority);
    put(m_session, DCM_MediumType, mediumType);
    put(m_session, DCM_FilmDestination, filmDestination);
    return true;
}

bool PrintScu::SetFilmBox(const char16_t* filmOrientation, const char16_t* filmSizeID,
                          const char16_t* magnificationType, const char16_t* borderDensity,
                          const char16_t* emptyImageDensity, std::uint16_t minDensity,
                          std::uint16_t maxDensity, const char16_t* trim) {
    m_film.clear();
    // One column and one row, thus a single image on the film. The image position 1 in SetImageBox
    // belongs to this layout.
    m_film.putAndInsertString(DCM_ImageDisplayFormat, "STANDARD\\1,1");
    put(m_film, DCM_FilmOrientation, filmOrientation);
    put(m_film, DCM_FilmSizeID, filmSizeID);
    put(m_film, DCM_MagnificationType, magnificationType);
    put(m_film, DCM_BorderDensity, borderDensity);
    put(m_film, DCM_EmptyImageDensity, emptyImageDensity);
    putDensity(m_film, DCM_MinDensity, minDensity);
    putDensity(m_film, DCM_MaxDensity, maxDensity);
    put(m_film, DCM_Trim, trim);
    return true;
}

bool PrintScu::SetImageBox(const char16_t* file, bool useRequestedImageSize,
                           const char16_t* requestedImageSize,
                           const char16_t* requestedDecimateCropBehavior) {
    // Only the path is kept here. The file is read in Print, so it must still exist then.
    m_imageFile = fromCaller(file);
    m_image.clear();
    m_image.putAndInsertUint16(DCM_ImageBoxPosition, 1);
    if (useRequestedImageSize) put(m_image, DCM_RequestedImageSize, requestedImageSize);
    // This element says what the printer does when the size does not fit. It is sent only with a size, as
    // many printers do not know it.
    if (useRequestedImageSize) put(m_image, DCM_RequestedDecimateCropBehavior, requestedDecimateCropBehavior);
    return true;
}

void PrintScu::SetCallback(TolvaneCallback function, PPrintResponse printData, int) {
    // Only the pointers are kept, so the record must stay valid for as long as Print may run.
    m_callback = function;
    m_record = printData;
}

bool PrintScu::Print(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
                     std::uint16_t port) {
    // CancelRequest receives a bare void pointer, which cannot be adjusted between a class and its
    // base. The request is therefore made with the address of the interface, the one that callers
    // hold.
    Request request(static_cast<IDcmPrintScu*>(this));
    return request.run([&] { return print(request, Peer::from(callingAE, calledAE, peerHost, port)); });
}

bool PrintScu::print(Request& request, const Peer& peer) {
    // An empty syntax counts as greyscale.
    if (!m_abstractSyntax.empty() && m_abstractSyntax != UID_BasicGrayscalePrintManagementMetaSOPClass)
        return request.fail("Only greyscale printing is supported");
    if (peer.host.size() > longestHost) return request.fail("The host name is too long");
    // The image is loaded before the printer is contacted, and once for both attempts. An
    // unreadable file thus never opens a connection.
    if (!loadImage(request)) return false;
    if (converse(request, peer)) return true;
    // Only a refused value leads to a second attempt. Lost connections and other errors end here,
    // since leaving out values would not help.
    if (!m_isRefused || request.isCancelled()) return false;
    for (const DcmTagKey& tag : {DCM_PrintPriority, DCM_MediumType, DCM_FilmDestination})
        m_session.findAndDeleteElement(tag);
    // The reference to the film session goes too, although it is not optional: it names the
    // session of the first attempt, and createFilm makes a new one. The removals last, so a later
    // Print also goes without these values until the setters are called again.
    for (const DcmTagKey& tag : {DCM_MagnificationType, DCM_BorderDensity, DCM_EmptyImageDensity,
                                 DCM_MinDensity, DCM_MaxDensity, DCM_Trim, DCM_ReferencedFilmSessionSequence})
        m_film.findAndDeleteElement(tag);
    return converse(request, peer);
}

bool PrintScu::converse(Request& request, const Peer& peer) {
    // Cleared for each attempt, so that a failure to connect is not taken for a refusal of the
    // attempt before.
    m_isRefused = false;
    Association association(request);
    if (!association.open(peer, PrinterMessages::contexts)) return false;
    PrinterMessages printer(request, association);
    if (!run(request, printer)) {
        // A failed step can leave an exchange half done, so the association is aborted. Only a
        // complete conversation ends with an orderly release.
        association.abort();
        return false;
    }
    association.release();
    return request.succeed();
}

bool PrintScu::loadImage(Request& request) {
    DcmFileFormat file;
    OFCondition result = Codecs::loadFile(file, m_imageFile);
    // The pixels are unpacked here, since the print contexts offer uncompressed transfer syntaxes
    // only.
    if (result.good()) result = Codecs::convert(file, EXS_LittleEndianExplicit);
    if (result.bad()) return request.fail(std::string("The image cannot be read: ") + result.text());
    auto pixels = std::make_unique<DcmItem>();
    // The elements of a greyscale image box; the rest of the file does not concern the printer.
    for (const DcmTagKey& tag :
         {DCM_SamplesPerPixel, DCM_PhotometricInterpretation, DCM_Rows, DCM_Columns, DCM_PixelAspectRatio,
          DCM_BitsAllocated, DCM_BitsStored, DCM_HighBit, DCM_PixelRepresentation, DCM_PixelData}) {
        // The search does not enter sequences, so the pixels of an embedded icon are not found by
        // mistake. The last argument asks for a copy, which the new item owns after the insertion.
        // A missing element is skipped.
        DcmElement* element = nullptr;
        if (file.getDataset()->findAndGetElement(tag, element, OFFalse, OFTrue).good())
            pixels->insert(element, OFTrue);
    }
    if (!pixels->tagExists(DCM_PixelData)) return request.fail("The file holds no image");
    // DCMTK can leave large values in the file until they are needed. Loading them now brings a
    // read error to light before the printer is involved.
    if (pixels->loadAllDataIntoMemory().bad()) return request.fail("The image cannot be read");
    // A former Print may have left its image here, and the sequence must hold exactly one.
    m_image.findAndDeleteElement(DCM_BasicGrayscaleImageSequence);
    if (m_image.insertSequenceItem(DCM_BasicGrayscaleImageSequence, pixels.get()).bad()) return false;
    // The sequence owns the item from here on. Until the insertion has succeeded the pointer keeps
    // it, so a failure does not leak it.
    pixels.release();
    return true;
}

bool PrintScu::run(Request& request, PrinterMessages& printer) {
    using Step = bool (PrintScu::*)(Request&, PrinterMessages&);
    for (const Step step :
         {&PrintScu::checkPrinter, &PrintScu::createFilm, &PrintScu::sendImage, &PrintScu::expose}) {
        // Cancelling takes effect between steps. After the last step it is not asked again: the
        // film is exposed, and the print counts as done.
        if (request.isCancelled()) return request.fail("Cancelled");
        if (!(this->*step)(request, printer)) return false;
    }
    cleanUp(printer);
    return true;
}

bool PrintScu::judge(Request& request, const std::optional<PrinterMessages::Answer>& answer, DcmItem& sent) {
    // Set anew by each answer to a message that carried values. Checking the printer and exposing
    // the film use the other function instead, so neither can cause a second attempt, and a film
    // is not exposed twice.
    m_isRefused = answer && isValueRefused(answer->status);
    if (!m_isRefused) return ::judge(request, answer);
    return explain(request, "The printer refuses a value: " + valuesIn(sent), *answer);
}

bool PrintScu::checkPrinter(Request& request, PrinterMessages& printer) {
    if (!m_asksPrinter) return true;
    const auto answer = printer.get(UID_PrinterSOPClass, UID_PrinterSOPInstance);
    if (!::judge(request, answer)) return false;
    OFString state, reason;
    // Only a reported failure stops the print. A warning, or an answer without a status, lets it
    // go on.
    if (!answer->values || answer->values->findAndGetOFString(DCM_PrinterStatus, state).bad() ||
        state != "FAILURE")
        return true;
    answer->values->findAndGetOFString(DCM_PrinterStatusInfo, reason);
    return request.fail(std::string("The printer reports a failure: ") + reason.c_str());
}

bool PrintScu::createFilm(Request& request, PrinterMessages& printer) {
    const auto session = printer.create(UID_BasicFilmSessionSOPClass, m_session);
    if (!judge(request, session, m_session)) return false;
    // The request names no instance, so the printer chooses the UID. The film has to refer to it,
    // and the clean-up needs it again.
    m_sessionUid = session->instance;

    DcmItem* reference = nullptr;
    // Item 0 is reused when it exists, so a repeated Print overwrites the old reference instead of
    // adding a second one.
    m_film.findOrCreateSequenceItem(DCM_ReferencedFilmSessionSequence, reference, 0);
    putReference(*reference, UID_BasicFilmSessionSOPClass, m_sessionUid);
    const auto film = printer.create(UID_BasicFilmBoxSOPClass, m_film);
    if (!judge(request, film, m_film)) return false;
    m_filmUid = film->instance;

    DcmItem* box = nullptr;
    OFString boxUid;
    // The printer creates the image box together with the film and names it in this sequence. With
    // one image on the film the first item is the right one.
    if (!film->values || film->values->findAndGetSequenceItem(DCM_ReferencedImageBoxSequence, box, 0).bad() ||
        box->findAndGetOFString(DCM_ReferencedSOPInstanceUID, boxUid).bad())
        return request.fail("The printer named no place for the image");
    m_imageBoxUid = boxUid.c_str();
    return true;
}

bool PrintScu::sendImage(Request& request, PrinterMessages& printer) {
    // Carries the pixels together with the position and, if asked for, the size.
    const auto answer = printer.set(UID_BasicGrayscaleImageBoxSOPClass, m_imageBoxUid, m_image);
    // With a requested size people measure on the film, so a smaller image counts as a failure.
    if (answer && isMadeSmaller(answer->status) && m_image.tagExists(DCM_RequestedImageSize))
        return explain(request, "The printer makes the image smaller than its true size", *answer);
    return judge(request, answer, m_image);
}

bool PrintScu::expose(Request& request, PrinterMessages& printer) {
    // Action type 1 of a film box is Print in DICOM.
    const auto answer = printer.act(UID_BasicFilmBoxSOPClass, m_filmUid, 1);
    if (m_record && m_callback) {
        // The record keeps only a pointer to this text, which therefore has to outlive the call.
        static const std::u16string sopClass = CharacterSets::utf16(UID_BasicFilmBoxSOPClass);
        // The callback takes no arguments, so the record must be filled before it is called.
        m_record->status = answer ? answer->status : 0;
        m_record->currentpage = m_record->totalpage = 1;
        m_record->affectedSopClass = sopClass.c_str();
        m_record->affectedSopClassLen = std::uint32_t(sopClass.size());
        m_callback();
    }
    return ::judge(request, answer);
}

// Removes the film from the printer's memory after printing. A printer that ends the connection now has done
// its work.
void PrintScu::cleanUp(PrinterMessages& printer) {
    for (const auto& [sopClass, uid] :
         {std::pair(UID_BasicFilmBoxSOPClass, m_filmUid), {UID_BasicFilmSessionSOPClass, m_sessionUid}}) {
        // The film goes first, then the session that it belongs to. After the first failure the
        // other removal is not tried, and the print still counts as done.
        const auto answer = printer.remove(sopClass, uid);
        if (answer && isDone(answer->status)) continue;
        OFLOG_WARN(Logging::dicom(), "The film was printed, but the printer did not close it");
        return;
    }
}
