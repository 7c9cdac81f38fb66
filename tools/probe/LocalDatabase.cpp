#include "LocalDatabase.h"

#include "core/Config.h"
#include "core/Error.h"
#include "platform/Installation.h"

void openLocalDatabase(TSQLiteAdapter& database) {
    QString error;
    if (!Installation::prepare(&error)) throw Error(error);
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    if (!info->GetServerSettings()) info->InitializeObject();
    const TServerSettings* server = info->GetServerSettings();
    if (server->DatabaseDir == "direct") throw Error("this installation has no study database");
    database.SetIBDirectory(server->ImageBoxDir);
    database.SetDBDirectory(server->DatabaseDir);
}
