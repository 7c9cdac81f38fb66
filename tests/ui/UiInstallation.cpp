/*
 * Gives a UI test new singletons, settings and style on its own installation, and drops them with
 * the language afterwards.
 */
#include "UiInstallation.h"

#include <QFile>
#include <QTest>

#include "ui/Styles.h"
#include "ui/language/Language.h"

UiInstallation::UiInstallation() {
    // Singletons left from an earlier test could still hold the settings of its installation.
    FreeAllSingletons();
    Info()->InitializeObject();
    ApplyVCLStyle();
}

UiInstallation::~UiInstallation() {
    ForgetLanguage();
    FreeAllSingletons();
}

QString UiInstallation::Write(const QString& name, const QString& text) const {
    QFile file(Path(name));
    if (!file.open(QIODevice::WriteOnly)) throw std::runtime_error(file.errorString().toStdString());
    file.write(text.toUtf8());
    return file.fileName();
}

void Settle(int milliseconds) {
    QTest::qWait(milliseconds);
}
