#include <gtest/gtest.h>

#include <QApplication>

int main(int argc, char** argv) {
    qputenv("TCP_NODELAY", "1");  // as the programs do, while there is one thread
    testing::InitGoogleTest(&argc, argv);
    // Also when the build only asks for the names of the tests.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    return RUN_ALL_TESTS();
}
