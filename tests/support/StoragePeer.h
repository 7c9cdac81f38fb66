#pragma once

#include <QStringList>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "support/FreePort.h"

/// A storage node whose answers a test sets, since DCMTK's storescp cannot refuse a single object. It serves
/// one association after the other while the object lives.
class StoragePeer {
public:
    static constexpr int silence = -1;   ///< instead of a status: no answer at all
    static constexpr int breakOff = -2;  ///< instead of a status: the association is aborted

    struct Object {
        QString sopClass, sopInstance;  ///< the UIDs in the request
        QString transferSyntax, callingAETitle;
        int association = 0;  ///< counts from 1
        QString path;         ///< the file with the object as it came
    };

    /// Accepts these storage classes, each in the first of these transfer syntaxes that is offered. `answer`
    /// returns the status for each object; it is called in the peer's thread.
    StoragePeer(const QStringList& sopClasses, const QStringList& transferSyntaxes,
                std::function<int(const Object&)> answer = {});
    ~StoragePeer();

    int port() const { return m_port; }
    /// Waits up to a minute for `count` objects. Returns all that have come.
    std::vector<Object> waitForObjects(size_t count) const;

private:
    class Server;

    FreePort m_port;
    std::unique_ptr<Server> m_server;
    std::thread m_thread;
};
