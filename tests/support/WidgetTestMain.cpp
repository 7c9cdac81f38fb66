#include <gtest/gtest.h>

#include <QApplication>

int main(int argc, char** argv) {
    qputenv("TCP_NODELAY", "1");  // as in the suite's programs; set before other threads start
    testing::InitGoogleTest(&argc, argv);
    // The build also starts this program, to list its tests, and may have no display.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    return RUN_ALL_TESTS();
}
