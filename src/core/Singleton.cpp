#include "core/Singleton.h"

#include <cstring>
#include <mutex>
#include <vector>

namespace {

struct Entry {
    const char* className;
    std::unique_ptr<TSingleton> instance;
};

struct Registry {
    std::recursive_mutex lock;  // recursive, since Initialize can ask for other singletons
    std::vector<Entry> entries;
};

// Never destroyed, so that a static destructor that logs finds it.
Registry& theRegistry() {
    static Registry* const registry = new Registry;
    return *registry;
}

}  // namespace

TSingleton* TSingleton::Instance(const char* className, std::unique_ptr<TSingleton> (*create)()) {
    Registry& registry = theRegistry();
    const std::lock_guard guard(registry.lock);
    for (const Entry& entry : registry.entries) {
        if (entry.className == className || std::strcmp(entry.className, className) == 0)
            return entry.instance.get();
    }
    std::unique_ptr<TSingleton> instance = create();
    instance->Initialize();
    registry.entries.push_back({className, std::move(instance)});
    return registry.entries.back().instance.get();
}

void FreeAllSingletons() {
    Registry& registry = theRegistry();
    const auto at = [&](size_t index) -> TSingleton* {
        const std::lock_guard guard(registry.lock);
        return index < registry.entries.size() ? registry.entries[index].instance.get() : nullptr;
    };
    // The hooks run outside the lock: they may wait for threads that log.
    for (const bool last : {false, true}) {
        for (size_t index = 0; TSingleton* instance = at(index); ++index) {
            if (instance->FinalizesLast() == last) instance->Finalize();
        }
    }
    for (const bool last : {false, true}) {
        std::vector<std::unique_ptr<TSingleton>> leaving;
        {
            const std::lock_guard guard(registry.lock);
            std::erase_if(registry.entries, [&](Entry& entry) {
                if (entry.instance->FinalizesLast() != last) return false;
                leaving.push_back(std::move(entry.instance));
                return true;
            });
        }
        for (auto& instance : leaving) instance.reset();
    }
}
