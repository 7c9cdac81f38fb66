#pragma once

#include <memory>
#include <typeinfo>

/// Base of the objects of which a process keeps exactly one: the logger, the settings, the toolkit binding.
///
///     class TConfig : public TSingleton {
///     public:
///         static TConfig* GetInstance() { return TSingleton::Of<TConfig>(); }
///     protected:
///         void Initialize() override;
///
/// Such a class does its work in the two hooks, not in constructor and destructor. Initialize may ask for
/// other singletons, but not for its own class. Any thread may ask for an instance.
class TSingleton {
public:
    virtual ~TSingleton() = default;
    TSingleton(const TSingleton&) = delete;
    TSingleton& operator=(const TSingleton&) = delete;

    /// The one instance of the class, made by the first call. When Initialize throws, nothing is kept, the
    /// exception reaches the caller, and the next call tries again. Valid until FreeAllSingletons.
    template <class T>
    static T* Of() {
        return static_cast<T*>(Instance(typeid(T).name(), [] { return std::unique_ptr<TSingleton>(new T); }));
    }

protected:
    TSingleton() = default;

    virtual void Initialize() {}
    /// Runs at program end, in the order in which the instances were made, while all of them still exist.
    virtual void Finalize() {}
    /// True for an object that others still need in their Finalize: the logger.
    virtual bool FinalizesLast() const { return false; }

private:
    friend void FreeAllSingletons();
    static TSingleton* Instance(const char* className, std::unique_ptr<TSingleton> (*create)());
};

/// Finalises, then destroys every singleton. main calls it after the event loop has ended and before the
/// application object dies; nothing else does.
void FreeAllSingletons();
