// Brisk: scans for the viewer's import window. Its only window is the choice of the scanner. It ends when the
// import window has been closed.
#include <QTextStream>
#include <clocale>

#include "companions/ScanRequests.h"
#include "core/Config.h"
#include "core/Logger.h"
#include "ui/Application.h"
#include "ui/Icons.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

int main(int argc, char** argv) {
    TApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");  // the application object has set the user's locale
    QApplication::setQuitOnLastWindowClosed(false);
    int status = 1;
    {
        TNyInfo* info = TConfig::GetInstance()->GetInfo();
        info->InitializeObject();
        TLogger::getInstance()->SetDailyFile(info->LogDir(), "Brisk");
        TLogger::getInstance()->AddDestination(TLogger::ToFile);
        ApplyVCLStyle();
        ReadLanguageIni(info->GetCustomIniPath());
        QApplication::setWindowIcon(NyIcon("scanner"));
        ScanRequests requests;
        QObject::connect(&requests, &ScanRequests::Unneeded, &application, &QApplication::quit);
        QString error;
        if (requests.Open(&error))
            status = QApplication::exec();
        else
            QTextStream(stderr) << error << Qt::endl;
    }
    FreeAllSingletons();
    return status;
}
