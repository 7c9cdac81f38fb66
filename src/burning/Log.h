#pragma once

#include <functional>
#include <memory>
#include <string>

namespace stdext {

/// Where the library writes what it does.
class Log {
public:
    virtual ~Log() = default;
    virtual void warning(const std::string& text) = 0;
    virtual void error(const std::string& text) = 0;
    virtual void info(const std::string& text) = 0;
    virtual void debug(const std::string& text) = 0;
};

class NoopLog : public Log {
public:
    void warning(const std::string&) override {}
    void error(const std::string&) override {}
    void info(const std::string&) override {}
    void debug(const std::string&) override {}
};

}  // namespace stdext

namespace Burning::Logging {

/// Hands every line to the program that uses the library.
class LoggerCallbacks : public stdext::Log {
public:
    enum Level : std::uint32_t { Information, Warning, Error, Debug };
    using Callback = std::function<void(std::uint32_t level, const std::string& text)>;

    explicit LoggerCallbacks(Callback callback) : m_callback(std::move(callback)) {}

    void warning(const std::string& text) override { m_callback(Warning, text); }
    void error(const std::string& text) override { m_callback(Error, text); }
    void info(const std::string& text) override { m_callback(Information, text); }
    void debug(const std::string& text) override { m_callback(Debug, text); }

private:
    Callback m_callback;
};

}  // namespace Burning::Logging

namespace Burning {

/// The process's logger; at first one that writes nothing. Any thread may call this and setLogger.
std::shared_ptr<stdext::Log> logger();
void setLogger(std::shared_ptr<stdext::Log> logger);

}  // namespace Burning
