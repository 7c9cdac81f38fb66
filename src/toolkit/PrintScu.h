#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dctk.h>

#include <string>

#include "toolkit/PrinterMessages.h"
#include "toolkit/tolvane_api.h"

/// Prints one image on one film. A printer that refuses a value is asked once more without those that only
/// make the film nicer; film size, orientation, copies and a size that was asked for are always sent.
class PrintScu : public IDcmPrintScu {
public:
    virtual ~PrintScu() = default;

    bool SetAbstractSyntax(const char16_t* syntaxUid) override;
    bool UsePrinterSopBeforePrint(bool usePrinterSop) override;
    bool SetFilmSession(const char16_t* numberOfCopies, const char16_t* printPriority,
                        const char16_t* mediumType, const char16_t* filmDestination) override;
    bool SetFilmBox(const char16_t* filmOrientation, const char16_t* filmSizeID,
                    const char16_t* magnificationType, const char16_t* borderDensity,
                    const char16_t* emptyImageDensity, std::uint16_t minDensity, std::uint16_t maxDensity,
                    const char16_t* trim) override;
    bool SetImageBox(const char16_t* imageFile, bool useRequestedImageSize,
                     const char16_t* requestedImageSize,
                     const char16_t* requestedDecimateCropBehavior) override;
    void SetCallback(TolvaneCallback callback, PPrintResponse printData, int threadId) override;
    bool Print(const char16_t* callingAE, const char16_t* calledAE, const char16_t* peerHost,
               std::uint16_t port) override;
    void Free() override { delete this; }

private:
    bool print(Request& request, const Peer& peer);
    bool converse(Request& request, const Peer& peer);
    /// Whether the printer did what it was asked. `sent`: the values that it may have refused.
    bool judge(Request& request, const std::optional<PrinterMessages::Answer>& answer, DcmItem& sent);
    /// The steps of a print. Each is true when the printer did what it was asked.
    bool run(Request& request, PrinterMessages& printer);
    bool checkPrinter(Request& request, PrinterMessages& printer);
    bool createFilm(Request& request, PrinterMessages& printer);
    bool sendImage(Request& request, PrinterMessages& printer);
    bool expose(Request& request, PrinterMessages& printer);
    void cleanUp(PrinterMessages& printer);
    bool loadImage(Request& request);

    std::string m_abstractSyntax, m_imageFile;
    bool m_asksPrinter = false;
    bool m_isRefused = false;  ///< the printer refused a value
    DcmDataset m_session, m_film, m_image;
    std::string m_sessionUid, m_filmUid, m_imageBoxUid;
    TolvaneCallback m_callback = nullptr;
    PPrintResponse m_record = nullptr;
};
