#pragma once

#include <array>

#include "serveradmin/steward/AdminPage.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QRadioButton;

/// Shows whether the server runs and which functions are on, and starts and stops it. The only page that is
/// shown without the password.
class CAdminPageGeneralStatus : public CAdminPage {
public:
    explicit CAdminPageGeneralStatus(CAdminSheet* sheet);

    /// With `locked`, since the password was not given, the page shows the state, and nothing can be done.
    void SetLocked(bool locked) { m_locked = locked; }
    /// Asks the server for its state and shows it.
    void UpdateStatus();

    void SetCaptions() override;
    void UpdateControls(bool load) override;
    void OnSetActive() override { UpdateStatus(); }

private:
    class Bullet;
    void ShowLog();

    bool m_locked = false;
    std::array<Bullet*, 4> m_bullets;  ///< for server, association profiles, overflow and auto-routing
    std::array<QLabel*, 4> m_labels;
    QPushButton *m_showLog, *m_start, *m_stop;
};

/// Sets and removes the administration password, of which only a digest is kept.
class CAdminPageGeneralPassword : public CAdminPage {
public:
    explicit CAdminPageGeneralPassword(CAdminSheet* sheet);

    void SetCaptions() override;
    void UpdateControls(bool load) override;
    bool OnKillActive() override;
    void OnApply() override;

private:
    QCheckBox* m_enabled;
    std::array<QLineEdit*, 2> m_passwords;
    std::array<QLabel*, 2> m_labels;
};

/// Runs the server as a program or as a service. A click takes effect at once.
class CAdminPageServerControl : public CAdminPage {
public:
    explicit CAdminPageServerControl(CAdminSheet* sheet);

    void SetCaptions() override;
    void UpdateControls(bool load) override;

private:
    std::array<QRadioButton*, 2> m_modes;
};
