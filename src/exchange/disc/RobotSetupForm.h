#pragma once

#include "ui/NyForm.h"

class QLabel;
class QLineEdit;

/// Asks for the address of the disc-publishing robot, and for the folder from which it takes projects.
class TRobotSetupForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TRobotSetupForm(QWidget* AOwner = nullptr);

private:
    void FindBtnClick();
    void AcceptBtnClick();

    QLineEdit *medtIPMask, *m_projectFolder;
    QLabel* m_problem;
};
