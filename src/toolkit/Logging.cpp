/*
 * Connects named loggers of DCMTK to a function of the calling program. sendTo puts a
 * CallbackAppender on a logger, whose append then turns each event it receives into UTF-16 for the
 * callback. The level set for the same name decides which events get that far.
 */
#include "toolkit/Logging.h"

#include <dcmtk/oflog/appender.h>
#include <dcmtk/oflog/layout.h>
#include <dcmtk/oflog/logger.h>
#include <dcmtk/oflog/spi/logevent.h>

#include <sstream>

#include "codec/CharacterSets.h"

namespace log = dcmtk::log4cplus;

namespace {

class CallbackAppender : public log::Appender {
public:
    CallbackAppender(TolvaneLogCallback callback, const std::string& pattern) : m_callback(callback) {
        if (!pattern.empty()) m_lines = std::make_unique<log::PatternLayout>(pattern.c_str());
    }
    // destructorImpl calls the virtual close, which is too late once the base destructor runs.
    ~CallbackAppender() override { destructorImpl(); }
    void close() override { closed = true; }

protected:
    void append(const log::spi::InternalLoggingEvent& event) override {
        std::ostringstream text;
        if (m_lines)
            m_lines->formatAndAppend(text, event);
        else
            text << event.getMessage();
        // The text lives only until the callback returns, so the callback must copy what it wants
        // to keep.
        m_callback(std::uint32_t(event.getLogLevel()), CharacterSets::utf16(text.str()).c_str());
    }

private:
    TolvaneLogCallback m_callback;
    std::unique_ptr<log::PatternLayout> m_lines;
};

}  // namespace

OFLogger& Logging::dicom() {
    // Built on first use, so that code which runs while the module loads can already log.
    static OFLogger logger = OFLog::getLogger(dicomName);
    return logger;
}

void Logging::sendTo(const std::string& name, TolvaneLogCallback callback, const std::string& pattern) {
    log::Logger logger = log::Logger::getInstance(name.c_str());
    // Removing the old appenders first makes a second call replace the callback instead of adding
    // another. Without additivity the events do not also go to the parent loggers.
    logger.removeAllAppenders();
    logger.setAdditivity(false);
    if (callback) logger.addAppender(log::SharedAppenderPtr(new CallbackAppender(callback, pattern)));
}

void Logging::setLevel(const std::string& name, std::uint32_t level) {
    log::Logger::getInstance(name.c_str()).setLogLevel(log::LogLevel(level));
}
