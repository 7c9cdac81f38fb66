/*
 * Declares the pages for the server, overflow and routing settings. Each derives from
 * CSettingsPage, which builds the controls from a table of rows and moves their values to and from
 * the configuration, so most of the classes need only a constructor.
 */
#pragma once

#include "serveradmin/steward/SettingsPage.h"

/// Title, port, folders and storage format of the server.
class CAdminPageServerGeneral : public CSettingsPage {
public:
    explicit CAdminPageServerGeneral(CAdminSheet* sheet);
    bool OnKillActive() override;
    void OnApply() override;

private:
    // Being static, it can supply the base constructor's argument before the page exists; until
    // then the pointer is fit only to be stored for later calls.
    static QList<SettingRow> Rows(CAdminPageServerGeneral* page);
    bool IsPortUsable();
    void ChooseFolder(QLineEdit* edit, int caption);
};

class CAdminPageServerLogging : public CSettingsPage {
public:
    explicit CAdminPageServerLogging(CAdminSheet* sheet);
};

/// Which associations the server accepts.
class CAdminPageServerAssocControl : public CSettingsPage {
public:
    explicit CAdminPageServerAssocControl(CAdminSheet* sheet);

private:
    static QList<SettingRow> Rows(CAdminPageServerAssocControl* page);
};

class CAdminPageServerAdvanced : public CSettingsPage {
public:
    explicit CAdminPageServerAdvanced(CAdminSheet* sheet);
};

/// How long received images stay on this computer.
class CAdminPageOverflowGeneral : public CSettingsPage {
public:
    explicit CAdminPageOverflowGeneral(CAdminSheet* sheet);
};

class CAdminPageRoutingGeneral : public CSettingsPage {
public:
    explicit CAdminPageRoutingGeneral(CAdminSheet* sheet);
};

class CAdminPageRoutingLogging : public CSettingsPage {
public:
    explicit CAdminPageRoutingLogging(CAdminSheet* sheet);
};
