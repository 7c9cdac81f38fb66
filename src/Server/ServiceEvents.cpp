#include "Server/ServiceEvents.h"

#include <array>

namespace {

struct EventTexts {
    quint32 event;
    const char *english, *german, *spanish, *japanese, *korean;
};

constexpr std::array texts = {
    EventTexts{ServiceEvents::Started, "\"%1\" started successfully.", "\"%1\" erfolgreich gestartet.",
               "\"%1\" se inició con éxito.", "「%1」が開始されました。",
               "\"%1\" 성공적으로 시작되었습니다."},
    EventTexts{ServiceEvents::Installed, "\"%1\" was successfully installed.",
               "\"%1\" erfolgreich installiert.", "\"%1\" fue instalado con éxito.",
               "「%1」がインストールされました。", "\"%1\" 성공적으로 설치되었습니다."},
    EventTexts{ServiceEvents::Stopped, "\"%1\" stopped successfully.", "\"%1\" erfolgreich gestoppt.",
               "\"%1\" se paró con éxito.", "「%1」が中止されました。", "\"%1\" 성공적으로 중지되었습니다."},
    EventTexts{ServiceEvents::Paused, "\"%1\" paused successfully.", "\"%1\" erfolgreich angehalten.",
               "\"%1\" pausó con éxito.", "「%1」が中断されました。", "\"%1\" 성공적으로 멈췄습니다.."},
    EventTexts{ServiceEvents::Continued, "\"%1\" continued successfully.", "\"%1\" erfolgreich fortgesetzt.",
               "\"%1\" se continuó con éxito.", "「%1」が続行しました", "\"%1\" 성공적으로 계속되었습니다."},
    EventTexts{ServiceEvents::ShutDown, "\"%1\" was successfully shutdown.",
               "\"%1\" erfolgreich heruntergefahren.", "\"%1\" se paró con éxito.",
               "「%1」がシャットダウンされました。", "\"%1\" 정상적으로 종료되었습니다."},
    EventTexts{ServiceEvents::Notice, "%1.", "%1.", "%1.", "%1.", "%1."},
    EventTexts{ServiceEvents::CannotConnect, "Failed to connect to the Service Control Manager, Error: %1.",
               "Beim Verbinden zum Service Control Manager trat ein Fehler auf: %1.",
               "No pudo conectar al Service Control Manager: %1.",
               "Service Control Managerに接続できませんでした。エラー: %1",
               "서비스 컨트롤 메니저에 접속하지 못했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotOpen, "Failed to open the service, Error: %1.",
               "Service konnte nicht geöffnet werden, Fehler: %1.", "No pudo abrir el servicio, error: %1.",
               "サービスを開けませんでした。エラー: %1", "서비스 열기에 실패했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotDelete, "Failed to delete the service, Error: %1.",
               "Service konnte nicht gelöscht werden, Fehler: %1.", "No pudo borrar el servicio, error: %1.",
               "サービスを消去(終了?)できませんでした。エラー: %1",
               "서비스를 삭제하지 못했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotStart, "Failed to start the service, Error: %1.",
               "Starten des Service ist fehlgeschlagen, Fehler: %1",
               "No pudo iniciar el servicio, error: %1.", "サービスを開始できませんでした。エラー: %1",
               "서비스를 시작하지 못했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotStop, "Failed to stop the service, Error: %1.",
               "Service konnte nicht gestoppt werden, Fehler: %1.", "No pudo parar el servicio, error: %1.",
               "サービスを中止できませんでした。エラー: %1", "서비스를 정지하지 못했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotContinue, "Failed to continue the service, Error: %1.",
               "Service konnte nicht fortgesetzt werden, Fehler: %1.",
               "No pudo continuar el servicio, error: %1.", "サービスを続行できませんでした。エラー: %1",
               "서비스를 계속하지 못했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotPause, "Failed to pause the service, Error: %1.",
               "Service konnte nicht angehalten werden, Fehler: %1.",
               "No pudo pausar el servicio, error: %1.", "サービスを中断できませんでした。エラー: %1",
               "서비스를 멈추지 못했습니다, 오류: %1."},
    EventTexts{ServiceEvents::CannotWait,
               "Failed to wait for service to change to desired state, Desired State: %1, Error: %2.",
               "Service hat nicht den erwarteten Zustand erreicht, Zustand: %1, Fehler: %2.",
               "No pudo esperar que el servicio cambia al estado deseado, estado: %1, error: %2.",
               "サービスが望ましい状態に変わるまで待てませんでした。 %1、エラー: %2",
               "서비스를 원하는 상태로 바뀔때까지 기다리지 못했습니다, 원하는 상태: %1, 오류: %2."},
    EventTexts{ServiceEvents::CannotQuery, "Failed to query the status of the service, Error: %1.",
               "Der Status des Service konnte nicht abgefragt werden, Fehler: %1.",
               "No pudo preguntar el estado del servicio, error: %1.",
               "サービスの状態を質問するのに失敗しました。エラー: %1",
               "서비스 상태를 알아보는데 실패했습니다, 오류: %1."},
};

const char* textFor(const EventTexts& row, QLocale::Language language) {
    switch (language) {
        case QLocale::German:
            return row.german;
        case QLocale::Spanish:
            return row.spanish;
        case QLocale::Japanese:
            return row.japanese;
        case QLocale::Korean:
            return row.korean;
        default:
            return row.english;
    }
}

}  // namespace

QString ServiceEvents::text(quint32 event, const QString& insertion, QLocale::Language language) {
    for (const EventTexts& row : texts)
        if (row.event == event) return QString::fromUtf8(textFor(row, language)).replace("%1", insertion);
    return insertion;
}
