// The exports that talk to other nodes. The disc viewer's module lacks them and the libraries that they need.
#include "toolkit/Guarded.h"
#include "toolkit/PrintScu.h"
#include "toolkit/QueryScu.h"
#include "toolkit/StoreScu.h"
#include "toolkit/tolvane_api.h"

namespace {

constexpr int connectionSeconds = 15;

const bool isPrepared = [] {
    dcmConnectionTimeout.set(connectionSeconds);
    return true;
}();

}  // namespace

#pragma GCC visibility push(default)

IDcmEchoScu* CreateEchoScu() {
    return create<EchoScu>();
}
IDcmStoreScu* CreateStoreScu() {
    return create<StoreScu>();
}
IDcmFindScu* CreateFindScu() {
    return create<FindScu>();
}
IDcmMoveScu* CreateMoveScu() {
    return create<MoveScu>();
}
IDcmPrintScu* CreatePrintScu() {
    return create<PrintScu>();
}

#pragma GCC visibility pop
