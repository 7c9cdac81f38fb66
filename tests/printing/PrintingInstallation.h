#pragma once

#include <gtest/gtest.h>

#include "core/Config.h"
#include "printing/PrintMaterial.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"

/// Settings of a new installation, and studies to print.
class PrintingInstallation : public testing::Test {
protected:
    PrintingInstallation();
    ~PrintingInstallation() override;

    TNyInfo& Info() { return *TConfig::GetInstance()->GetInfo(); }
    /// Writes the series and adds it to its study. The series added last is the one shown.
    void Add(const Phantom& series);
    /// Pages left in the spooler folder.
    QStringList Spooled();

    TestInstallation installation;
    PrintMaterial material;
};

/// Waits until `fact` is true. False after a minute.
bool Until(const std::function<bool()>& fact);
