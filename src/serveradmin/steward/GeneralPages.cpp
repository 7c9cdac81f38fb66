/*
 * Shows and changes the server's state, the password and the server's mode. The constructors build
 * the fields without texts; SetCaptions puts these in, also after a change of language, and
 * UpdateControls fills in the values from the sheet's configuration. The password page holds its
 * entries back until OnApply. The other two act at once through the sheet and then read the state
 * again, so that they show what is in effect and not what was asked for.
 */
#include "serveradmin/steward/GeneralPages.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QRadioButton>

#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "serveradmin/steward/AdminSheet.h"
#include "ui/Desktop.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/Styles.h"

namespace {

QVBoxLayout* pageLayout(QWidget* page) {
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(16, 16, 16, 16);
    layout->setSpacing(12);
    return layout;
}

}  // namespace

/// A filled blue circle while something runs, else a red ring.
class CAdminPageGeneralStatus::Bullet : public QWidget {
public:
    Bullet() { setFixedSize(16, 16); }

    void SetRunning(bool running) {
        m_running = running;
        update();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        const QColor color = m_running ? StyleColors::Current().Link : StyleColors::Current().Danger;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(color, 2));
        painter.setBrush(m_running ? QBrush(color) : QBrush(Qt::NoBrush));
        // The pen is 2 wide and lies half outside the circle, so the ring reaches from 2 to 14 and
        // fits into the 16 pixels with room for its smoothed edge.
        painter.drawEllipse(QRectF(3, 3, 10, 10));
    }

private:
    bool m_running = false;
};

// The layout of the page:
//   o Server                    [Show log]
//      o Association profiles
//      o Overflow management
//   o Auto-routing
//   [Start server] [Stop server]
CAdminPageGeneralStatus::CAdminPageGeneralStatus(CAdminSheet* sheet)
    : CAdminPage(sheet, 11), m_showLog(new QPushButton), m_start(new QPushButton), m_stop(new QPushButton) {
    constexpr int indentation = 24;
    auto* lines = new QVBoxLayout;
    lines->setSpacing(10);
    // The index ties a line's circle and label to its caption, 1101 + i, and to the state that
    // UpdateStatus sets. A line that is moved must be moved in all these places.
    for (size_t i = 0; i < m_bullets.size(); ++i) {
        m_bullets[i] = new Bullet;
        m_labels[i] = new QLabel;
        auto* line = new QHBoxLayout;
        line->setSpacing(8);
        if (i == 1 || i == 2) line->addSpacing(indentation);
        line->addWidget(m_bullets[i]);
        line->addWidget(m_labels[i], 1);
        if (i == 0) line->addWidget(m_showLog);
        lines->addLayout(line);
    }
    m_start->setObjectName("start");
    m_stop->setObjectName("stop");
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(m_start);
    buttons->addWidget(m_stop);
    buttons->addStretch(1);
    QVBoxLayout* layout = pageLayout(this);
    layout->addLayout(lines);
    layout->addSpacing(12);
    layout->addLayout(buttons);
    layout->addStretch(1);

    connect(m_showLog, &QPushButton::clicked, this, &CAdminPageGeneralStatus::ShowLog);
    // The state is read again whatever came of the request, since the user may have refused a
    // question or the start may have failed.
    connect(m_start, &QPushButton::clicked, this, [this] {
        Sheet()->RequestServerStart();
        UpdateStatus();
    });
    connect(m_stop, &QPushButton::clicked, this, [this] {
        Sheet()->RequestServerStop();
        UpdateStatus();
    });
}

void CAdminPageGeneralStatus::SetCaptions() {
    for (size_t i = 0; i < m_labels.size(); ++i) m_labels[i]->setText(Caption(1101 + int(i)));
    m_showLog->setText(Caption(1105));
    m_start->setText(Caption(1107));
    m_stop->setText(Caption(1108));
}

// The page holds no entries that loading could overwrite, so the flag makes no difference.
void CAdminPageGeneralStatus::UpdateControls(bool) {
    UpdateStatus();
}

// Only the first circle shows something measured. The others combine it with the configuration in
// the window, which may hold changes not yet saved: with an overflow mode of 0 the third stays a
// red ring although the server runs.
void CAdminPageGeneralStatus::UpdateStatus() {
    const bool running = IsServerRunning();
    const DcmConfiguration& configuration = Configuration();
    m_bullets[0]->SetRunning(running);
    m_bullets[1]->SetRunning(running && !configuration.server.assoccontrol.configfile.empty());
    m_bullets[2]->SetRunning(running && configuration.overflow.general.mode != 0);
    m_bullets[3]->SetRunning(running && configuration.autorouting.general.enabled);
    // A locked window still shows the state, but all three buttons are off. Otherwise just one of
    // Start and Stop can be used.
    m_showLog->setEnabled(!m_locked);
    m_start->setEnabled(!m_locked && !running);
    m_stop->setEnabled(!m_locked && running);
}

void CAdminPageGeneralStatus::ShowLog() {
    // Opens the folder of the logs, not a single file. When that fails, the message names the
    // folder, so that the user can look there.
    const QString folder = QString::fromStdString(GetLogPath());
    if (!ShellOpenFile(folder))
        ShowMessage(this, {.text = Caption(105), .details = folder, .type = QMessageBox::Critical});
}

CAdminPageGeneralPassword::CAdminPageGeneralPassword(CAdminSheet* sheet)
    : CAdminPage(sheet, 12), m_enabled(new QCheckBox) {
    m_enabled->setObjectName("enabled");
    QVBoxLayout* layout = pageLayout(this);
    layout->addWidget(m_enabled);
    for (size_t i = 0; i < m_passwords.size(); ++i) {
        m_passwords[i] = new QLineEdit;
        m_passwords[i]->setObjectName(i == 0 ? "password" : "repetition");
        m_passwords[i]->setEchoMode(QLineEdit::Password);
        QLayout* both = MakeField({}, {}, m_passwords[i]);
        // MakeField returns only the layout, so the label is fetched from its first place. It must
        // stand there, since SetCaptions uses the pointer without a check.
        m_labels[i] = qobject_cast<QLabel*>(both->itemAt(0)->widget());
        layout->addLayout(both);
    }
    layout->addStretch(1);
    // `clicked` comes only from the user, so the setChecked in UpdateControls does not lead back
    // here. With false the fields are enabled or disabled, but what has been typed stays.
    connect(m_enabled, &QCheckBox::clicked, this, [this] { UpdateControls(false); });
}

void CAdminPageGeneralPassword::SetCaptions() {
    m_enabled->setText(Caption(1201));
    for (size_t i = 0; i < m_labels.size(); ++i) {
        m_labels[i]->setText(Caption(1202 + int(i)));
        m_passwords[i]->setAccessibleName(m_labels[i]->text());
    }
}

// Shows a stored password as dots that are no text, so that nothing can be taken for a new password.
void CAdminPageGeneralPassword::UpdateControls(bool load) {
    const bool stored = Configuration().HasPassword();
    // Only loading sets the tick from the configuration. Later calls must leave the user's choice
    // alone, as it is not stored before OnApply.
    if (load) m_enabled->setChecked(stored);
    for (size_t i = 0; i < m_passwords.size(); ++i) {
        if (load) m_passwords[i]->clear();
        m_passwords[i]->setPlaceholderText(stored ? QString(8, QChar(0x25CF)) : QString());
        m_passwords[i]->setEnabled(m_enabled->isChecked());
        m_labels[i]->setEnabled(m_enabled->isChecked());
    }
}

bool CAdminPageGeneralPassword::OnKillActive() {
    // Without the tick OnApply removes the password, so differing entries do not matter. Two
    // untouched fields are both empty and therefore equal.
    if (!m_enabled->isChecked() || m_passwords[0]->text() == m_passwords[1]->text()) return true;
    return Refuse(Caption(1204), m_passwords[0]);
}

// Fields that nobody has touched keep the stored password; emptied ones remove it.
void CAdminPageGeneralPassword::OnApply() {
    // OnKillActive has made sure that both entries agree before this runs, so the first one is
    // enough for the new password.
    if (!m_enabled->isChecked())
        Configuration().SetPassword({});
    else if (m_passwords[0]->isModified() || m_passwords[1]->isModified())
        Configuration().SetPassword(m_passwords[0]->text().toStdString());
}

CAdminPageServerControl::CAdminPageServerControl(CAdminSheet* sheet) : CAdminPage(sheet, 23) {
    QVBoxLayout* layout = pageLayout(this);
    auto* group = new QButtonGroup(this);
    for (size_t mode = 0; mode < m_modes.size(); ++mode) {
        m_modes[mode] = new QRadioButton;
        m_modes[mode]->setObjectName("mode" + QString::number(mode));
        // The button's id is the mode itself, so idClicked delivers the number that
        // RequestModeSwitch needs.
        group->addButton(m_modes[mode], int(mode));
        layout->addWidget(m_modes[mode]);
    }
    layout->addStretch(1);
    // Only a click of the user gets here, not the setChecked in UpdateControls. A click on the
    // mode in effect starts nothing. After a switch that failed, UpdateControls moves the tick
    // back.
    connect(group, &QButtonGroup::idClicked, this, [this](int mode) {
        if (Configuration().server.control.mode != mode) Sheet()->RequestModeSwitch(mode);
        UpdateControls(false);
    });
}

void CAdminPageServerControl::SetCaptions() {
    for (size_t mode = 0; mode < m_modes.size(); ++mode) m_modes[mode]->setText(Caption(2301 + int(mode)));
}

// Ticks the mode that is in effect. It need not be the one that was clicked.
void CAdminPageServerControl::UpdateControls(bool) {
    // Any number but 1 ticks the first button, so an unexpected mode cannot reach past the end of
    // m_modes.
    m_modes[Configuration().server.control.mode == 1 ? 1 : 0]->setChecked(true);
}
