/* Loaded before a program's other libraries, this one makes flushing fail for every file and folder whose
   path ends with the text of the environment variable FLUSH_FAILS. */
#define _GNU_SOURCE
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/syscall.h>
#include <unistd.h>

__attribute__((visibility("default"))) int fsync(int handle) {
    const char* ending = getenv("FLUSH_FAILS");
    char name[40], path[4096] = "";
    snprintf(name, sizeof name, "/proc/self/fd/%d", handle);
    const ssize_t length = readlink(name, path, sizeof path - 1);
    const ssize_t start = ending ? length - (ssize_t)strlen(ending) : -1;
    if (start < 0 || strcmp(path + start, ending) != 0) return (int)syscall(SYS_fsync, handle);
    errno = EIO;
    return -1;
}
