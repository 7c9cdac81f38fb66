// Murmel: hands the study that the viewer names to the dictation program, whose library is loaded here and
// not in the viewer. It has no window, and ends when the viewer has gone.
#include <QCoreApplication>
#include <QTextStream>
#include <optional>

#include "companions/DictationModule.h"
#include "companions/RequestInbox.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "platform/Messages.h"

namespace {

void logError(const QString& text) {
    TLogger::getInstance()->LogError(text, "Murmel");
}

// The module and the name of the open dictation are static, so they last from one request to the
// next. The library is loaded at the first readable study and not at the program's start.
TDictateAnswer dictate(const QString& text) {
    static std::optional<TDictationModule> module;
    static QString open;
    const std::optional<TDictateData> data = JSONToDictateData(text);
    if (!data) return {TDictateAnswer::Unreadable, {}, open};
    // A module whose library did not load is replaced by a new one at each request. A library that
    // becomes usable later is thus found without a restart of Murmel.
    if (!module || !module->LoadedCorrectly()) module.emplace();
    if (!module->LoadedCorrectly()) return {TDictateAnswer::NoLibrary, module->ErrorString(), open};
    const TDictateAnswer::Problem problem = module->Dictate(*data);
    // An incomplete dictation is open too, so its name replaces the older one. After any other
    // problem the answer still carries the name from before.
    if (problem == TDictateAnswer::None || problem == TDictateAnswer::Incomplete) open = data->DictationName;
    return {problem, {}, open};
}

// Names of patients stay out of the log.
void log(const TDictateAnswer& answer) {
    // The problem's value is the index, so the order must match the enum: Refused is 4 and picks
    // the fifth text.
    constexpr const char* problems[] = {"",
                                        "The study to dictate cannot be read.",
                                        "The dictation library cannot be used. ",
                                        "The dictation program does not run.",
                                        "The dictation program did not take the study.",
                                        "The dictation program did not take all data of the study."};
    if (answer.problem != TDictateAnswer::None) logError(problems[answer.problem] + answer.detail);
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    int status = 1;
    {
        // The block ends the inbox's life before the singletons are freed below.
        TNyInfo* info = TConfig::GetInstance()->GetInfo();
        info->InitializeObject();
        TLogger::getInstance()->SetDailyFile(info->LogDir(), "Murmel");
        TLogger::getInstance()->AddDestination(TLogger::ToFile);
        RequestInbox inbox(Messages::dictation, Messages::dictationPipe, Messages::studyBrowser);
        QObject::connect(&inbox, &RequestInbox::Unneeded, &application, &QCoreApplication::quit);
        QObject::connect(&inbox, &RequestInbox::Requested, [&inbox](quint32 number, const QString& text) {
            if (number != Messages::dictate || text.isEmpty())
                return;  // an earlier request took the newest study
            const TDictateAnswer answer = dictate(text);
            log(answer);
            inbox.Answer(DictateAnswerToJSON(answer));
        });
        QString error;
        // When the inbox does not open, the event loop is not entered and the status stays 1.
        if (inbox.Open(&error))
            status = QCoreApplication::exec();
        else
            QTextStream(stderr) << error << Qt::endl;
    }
    FreeAllSingletons();
    return status;
}
