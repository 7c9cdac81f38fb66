/*
 * Edits the robot's address and project folder in the burn settings. The constructor copies both
 * into fields, FindBtnClick changes just the folder field, and AcceptBtnClick checks the folder
 * before it writes both back. Cancel therefore leaves the settings as they were.
 */
#include "exchange/disc/RobotSetupForm.h"

#include <QHBoxLayout>
#include <QLineEdit>

#include "core/Config.h"
#include "core/FolderContents.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

TRobotSetupForm::TRobotSetupForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Carrow interface configuration");
    const TCDBurnSettings& settings = *GetInfo()->GetCDBurnSettings();
    medtIPMask = new QLineEdit;
    medtIPMask->setInputMask("000.000.000.000;_");
    // Without a stored address, the field starts with this computer's own.
    medtIPMask->setText(settings.CarrowServerIPAddress.isEmpty() ? "127.0.0.1"
                                                                 : settings.CarrowServerIPAddress);
    m_projectFolder = new QLineEdit(settings.CarrowProjectPath);
    auto* find = new QPushButton("Find");
    find->setObjectName("FindBtn");
    // Push buttons in a dialog are auto-default unless told otherwise, and Enter in a field could
    // then press Find.
    find->setAutoDefault(false);
    connect(find, &QPushButton::clicked, this, &TRobotSetupForm::FindBtnClick);
    auto* folder = new QHBoxLayout;
    folder->setSpacing(8);
    folder->addLayout(MakeField("lbRobotPath", "Path of the shared project folder", m_projectFolder), 1);
    folder->addWidget(find, 0, Qt::AlignBottom);
    m_problem = MakeLabel("danger");
    // The message contains the whole path and the dialog's width is fixed, so a long text has to
    // wrap.
    m_problem->setWordWrap(true);

    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(MakeField("lbRobotIP", "IP address of the Carrow server", medtIPMask));
    content->addLayout(folder);
    content->addWidget(m_problem);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("CancelBtn", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("AcceptBtn", "Accept"), &QPushButton::clicked, this,
            &TRobotSetupForm::AcceptBtnClick);
    LayOutDialog(this, content, buttons);
    setFixedWidth(440);
    UpdateLanguage();
}

void TRobotSetupForm::FindBtnClick() {
    QString folder = m_projectFolder->text();
    // A slash is added only where it is missing: "/srv/robot" becomes "/srv/robot/", while
    // "/srv/robot/" stays as it is.
    if (SelectFolder(TNyLocalize::Localize("RobotFolder", "Shared project folder"), {}, folder))
        m_projectFolder->setText(folder.endsWith('/') ? folder : folder + '/');
}

void TRobotSetupForm::AcceptBtnClick() {
    // Returns before anything is stored, so with a missing folder the dialog stays open and both
    // settings keep their old values.
    if (!SafeDirectoryExists(m_projectFolder->text())) {
        const QString text = TNyLocalize::Localize(
            "RobotFolderMissing", "The directory %s does not exist. Please enter a valid directory path.");
        return ShowFieldError(m_projectFolder, m_problem, FillPlaceholders(text, {m_projectFolder->text()}));
    }
    TCDBurnSettings& settings = *GetInfo()->GetCDBurnSettings();
    settings.CarrowServerIPAddress = medtIPMask->text().remove(' ');
    settings.CarrowProjectPath = m_projectFolder->text();
    accept();
}
