#pragma once

#include <QString>
#include <memory>

/// Memory with a name, by which a program of another maker opens it. It holds images of a patient, so only
/// programs of the same user can open it, and the name is removed with the object.
class SharedMemory {
public:
    /// New memory, all zero, in place of an older one of that name. Null when the machine does not have so
    /// much, with the reason in `error`.
    static std::unique_ptr<SharedMemory> create(const QString& name, qint64 size, QString* error = nullptr);
    /// Removes memory that a killed program has left.
    static void remove(const QString& name);

    ~SharedMemory();
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    char* data() const { return m_data; }

private:
    SharedMemory(const QString& name, char* data, qint64 size) : m_name(name), m_data(data), m_size(size) {}

    const QString m_name;
    char* const m_data;
    const qint64 m_size;
};
