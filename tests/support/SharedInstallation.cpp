/*
 * Runs a test function in a forked child that has its own user and mount namespaces, and reports
 * the result through the exit code. InstallService() relies on this: its mounts belong inside such
 * a child, where they hide /run and /etc from that process only.
 */
#include "support/SharedInstallation.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

namespace {

// Must differ from the 0 and 1 with which the child reports the test.
constexpr int impossible = 77;

bool write(const char* file, const std::string& text) {
    std::ofstream out(file);
    // The flush makes a refusal by the kernel visible to good().
    out << text << std::flush;
    return out.good();
}

// Gives this process its own /var/lib, and makes it an ordinary user even when root runs the tests.
bool becomeOneOfTheUsers() {
    const std::string user = "1000 " + std::to_string(getuid()) + " 1",
                      group = "1000 " + std::to_string(getgid()) + " 1";
    // The order matters: an ordinary user may write gid_map only after setgroups is denied, and
    // the root mount is made private before anything is mounted over it.
    return unshare(CLONE_NEWUSER | CLONE_NEWNS) == 0 && write("/proc/self/setgroups", "deny") &&
           write("/proc/self/uid_map", user) && write("/proc/self/gid_map", group) &&
           mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", "/var/lib", "tmpfs", 0, nullptr) == 0 && mkdir("/var/lib/Tessaro", 0770) == 0 &&
           mkdir("/var/lib/home", 0755) == 0;
}

}  // namespace

bool RunInSharedInstallation(const std::function<void()>& test) {
    // Otherwise the child would inherit unwritten output and print it a second time.
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        if (!becomeOneOfTheUsers()) _exit(impossible);
        for (const char* name : {"TESSARO_ROOT", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_DATA_HOME"})
            unsetenv(name);
        setenv("HOME", "/var/lib/home", 1);
        test();
        std::fflush(nullptr);
        // Leaves without the exit handlers that the child inherited from the test program.
        _exit(testing::Test::HasFailure() ? 1 : 0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == impossible) return false;
    EXPECT_EQ(status, 0);
    return true;
}

void InstallService(const QByteArray& systemctl) {
    for (const char* folder : {"/run", "/etc"}) ASSERT_EQ(mount("none", folder, "tmpfs", 0, nullptr), 0);
    for (const char* folder : {"/run/systemd/system", "/etc/systemd/system"})
        ASSERT_TRUE(QDir().mkpath(folder));
    ASSERT_TRUE(QFile("/etc/systemd/system/Quorin.service").open(QFile::WriteOnly));
    QFile script("/run/systemctl");
    ASSERT_TRUE(script.open(QFile::WriteOnly));
    script.write("#!/bin/sh\n" + systemctl);
    script.close();
    script.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    // The folder stands first, so the script is found before a real systemctl.
    qputenv("PATH", "/run:" + qgetenv("PATH"));
}
