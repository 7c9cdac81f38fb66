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

void dictate(const QString& text) {
    if (text.isEmpty()) return;  // an earlier message took the newest study
    const std::optional<TDictateData> data = JSONToDictateData(text);
    if (!data) return logError("The study to dictate cannot be read.");
    static std::optional<TDictationModule> module;
    if (!module || !module->LoadedCorrectly()) module.emplace();
    if (!module->LoadedCorrectly())
        return logError("The dictation library cannot be used. " + module->ErrorString());
    if (!module->Dictate(*data)) logError("The dictation program did not take the study.");
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication application(argc, argv);
    int status = 1;
    {
        TConfig::GetInstance()->GetInfo()->InitializeObject();
        RequestInbox inbox(Messages::dictation, Messages::dictationPipe, Messages::studyBrowser);
        QObject::connect(&inbox, &RequestInbox::Unneeded, &application, &QCoreApplication::quit);
        QObject::connect(&inbox, &RequestInbox::Requested, [](quint32 number, const QString& text) {
            if (number == Messages::dictate) dictate(text);
        });
        QString error;
        if (inbox.Open(&error))
            status = QCoreApplication::exec();
        else
            QTextStream(stderr) << error << Qt::endl;
    }
    FreeAllSingletons();
    return status;
}
