/*
 * Tells notices to the store of a test installation and reads them back as one text each, to check
 * how repetitions are merged and which notices give way when there are too many. The installation
 * has to be prepared before the store, which the fixture does for each test.
 */
#include <gtest/gtest.h>

#include "platform/Installation.h"
#include "serveradmin/model/ServerNotices.h"
#include "support/TestInstallation.h"

namespace {

class ServerNoticesTest : public testing::Test {
protected:
    ServerNoticesTest() {
        EXPECT_TRUE(Installation::prepare());
        ServerNotice::Prepare();
    }
    static QStringList all() {
        QStringList texts;
        for (const ServerNotice& notice : ServerNotice::After(0))
            texts << notice.kind + ' ' + notice.values.join(' ');
        return texts;
    }
    TestInstallation m_installation;
};

}  // namespace

// Many devices open an association for each image.
TEST_F(ServerNoticesTest, WhatIsTheSameIsCounted) {
    // Counts add up: 3 times 2 make 6, and 3 refusals of 1 make 3. PortTaken has no count and
    // stays one notice.
    for (int i = 0; i < 3; ++i) {
        ServerNotice::Tell(ServerNotice::notForwarded, {"PACS@host:104", "1.2.3", "2"});
        ServerNotice::Tell(ServerNotice::objectsRefused, {"CT1", "1", "No space left on device"});
        ServerNotice::Tell(ServerNotice::portTaken, {"104"});
    }
    ServerNotice::Tell(ServerNotice::notForwarded, {"PACS@host:104", "1.2.4", "5"});
    EXPECT_EQ(all(), QStringList({"NotForwarded PACS@host:104 1.2.3 6",
                                  "ObjectsRefused CT1 3 No space left on device", "PortTaken 104",
                                  "NotForwarded PACS@host:104 1.2.4 5"}));

    ServerNotice::SetSeen(ServerNotice::After(0).last().time);
    // The 5 told before are seen by now, so this begins anew with 1 instead of growing to 6.
    ServerNotice::Tell(ServerNotice::notForwarded, {"PACS@host:104", "1.2.4", "1"});
    EXPECT_EQ(all(), QStringList("NotForwarded PACS@host:104 1.2.4 1")) << "somebody knows of the others";
}

TEST_F(ServerNoticesTest, RefusalsGiveWayFirst) {
    ServerNotice::Tell(ServerNotice::notForwarded, {"PACS@host:104", "1.2.3", "2"});
    ServerNotice::Tell(ServerNotice::cannotStart, {"damaged"});
    // Each CT number differs, so nothing is merged and about 200,000 characters come together.
    const QString reason(1000, 'x');
    for (int i = 0; i < 200; ++i)
        ServerNotice::Tell(ServerNotice::objectsRefused, {"CT" + QString::number(i), "1", reason});
    EXPECT_LT(all().size(), 200);
    EXPECT_EQ(all().mid(0, 2), QStringList({"NotForwarded PACS@host:104 1.2.3 2", "CannotStart damaged"}));
    EXPECT_EQ(all().last(), "ObjectsRefused CT199 1 " + reason);
}
