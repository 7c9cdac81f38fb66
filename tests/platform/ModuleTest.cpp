/*
 * Checks how a stored Windows module name leads to a shared library, how its exports are resolved
 * and how its version is read without loading it.
 */
#include <gtest/gtest.h>

#include <QByteArray>
#include <QFileInfo>

#include "branding/vendor_api.h"
#include "platform/Folders.h"
#include "platform/Module.h"

TEST(Module, isFoundUnderItsStoredName) {
    const QString file = Folders::library() + "libvendor.so";
    for (const char* name :
         {"vendor.dll", "vendor", "Library\\vendor.dll", "/somewhere/else/VENDOR/vendor.DLL"})
        EXPECT_EQ(Module::find(name), file) << name;
    // The path of the running test program is a file that exists outside the library folder, so
    // find() must return it unchanged. The path under /somewhere above does not exist and is
    // reduced to its file name.
    const QString elsewhere = QFileInfo("/proc/self/exe").canonicalFilePath();
    EXPECT_EQ(Module::find(elsewhere), elsewhere);
    EXPECT_EQ(Module::find("nothing.dll"), QString());
    EXPECT_EQ(Module::find(""), QString());
}

TEST(Module, givesItsExports) {
    Module vendor("vendor.dll");
    ASSERT_TRUE(vendor.load()) << vendor.errorString().toStdString();
    EXPECT_STREQ(vendor.resolve<getAppNameFunction>("getAppName")(), "Tessaro");
    EXPECT_EQ(vendor.resolve<getAppNameFunction>("getNothing"), nullptr);

    const auto resource = vendor.resolve<getResourceFunction>("getResource");
    uint32_t size = 0;
    const char* icon = static_cast<const char*>(resource("icon", &size));
    ASSERT_GT(size, 8u);
    // A PNG file starts with one byte before the letters, hence the offset of 1. The size check
    // above makes sure that these bytes exist.
    EXPECT_EQ(QByteArray(icon + 1, 3), "PNG");
    EXPECT_EQ(resource("unknown", &size), nullptr);
    // An unknown resource must also reset the size, which still holds the icon's length from the
    // call before.
    EXPECT_EQ(size, 0u);
}

TEST(Module, tellsItsVersionWithoutBeingLoaded) {
    const QMap<QString, QString> values = Module::versionValues(Folders::library() + "libvendor.so");
    EXPECT_EQ(values.value("ProductName"), "Tessaro");
    EXPECT_TRUE(values.value("FileVersion").startsWith("4."));
    EXPECT_TRUE(Module::versionValues("/etc/passwd").isEmpty());
}
