/* Loaded before a program's other libraries, this one sets the clock for durations ahead: by a day for each
   byte of the file that the environment variable DAYS_AHEAD names. */
#define _GNU_SOURCE
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

__attribute__((visibility("default"))) int clock_gettime(clockid_t clock, struct timespec* now) {
    struct stat days;
    const char* name = getenv("DAYS_AHEAD");
    const int result = (int)syscall(SYS_clock_gettime, clock, now);
    if (clock == CLOCK_MONOTONIC && name && stat(name, &days) == 0) now->tv_sec += 86400 * days.st_size;
    return result;
}
