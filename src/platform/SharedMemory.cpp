/*
 * Makes named POSIX shared memory and maps it into this process. create() unlinks an older object
 * of the name, makes a new one, reserves its pages and maps it; a failure after that removes the
 * name again. The destructor unmaps the memory and removes the name.
 */
#include "platform/SharedMemory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

namespace {

QByteArray pathOf(const QString& name) {
    // POSIX wants one leading slash: "scan" becomes "/scan".
    return '/' + name.toUtf8();
}

}  // namespace

std::unique_ptr<SharedMemory> SharedMemory::create(const QString& name, qint64 size, QString* error) {
    const auto fail = [&](int reason) {
        if (error) *error = qt_error_string(reason);
        return nullptr;
    };
    remove(name);
    const int file = shm_open(pathOf(name).constData(), O_CREAT | O_EXCL | O_RDWR, 0600);
    if (file < 0) return fail(errno);
    // ftruncate would promise more than there is, and writing would then end the program.
    int reason = 0;
    // It returns the error number and does not set errno, so the result itself is kept.
    do reason = posix_fallocate(file, 0, size);
    while (reason == EINTR);
    void* data = MAP_FAILED;
    if (reason == 0) {
        data = mmap(nullptr, size_t(size), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        if (data == MAP_FAILED) reason = errno;
    }
    // The mapping stays valid without the descriptor.
    close(file);
    if (reason == 0)
        return std::unique_ptr<SharedMemory>(new SharedMemory(name, static_cast<char*>(data), size));
    remove(name);
    return fail(reason);
}

void SharedMemory::remove(const QString& name) {
    shm_unlink(pathOf(name).constData());
}

SharedMemory::~SharedMemory() {
    munmap(m_data, size_t(m_size));
    remove(m_name);
}
