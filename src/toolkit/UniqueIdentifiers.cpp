/*
 * Builds UIDs from a root shared by the whole process, a random number and an optional suffix. A
 * mutex guards the root, so one thread may change it while others make UIDs.
 */
#include "toolkit/UniqueIdentifiers.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcuid.h>

#include <algorithm>
#include <mutex>
#include <random>

namespace {

constexpr std::size_t longest = 64;
constexpr std::size_t fewestDigits = 20;

std::mutex lock;
std::string currentRoot = OFFIS_UID_ROOT;

// 128 random bits in decimal, without a leading zero.
std::string randomNumber() {
    std::random_device source;
    unsigned __int128 number = 0;
    for (int i = 0; i < 4; ++i) number = number << 32 | source();
    std::string digits;
    for (; number > 0; number /= 10) digits.push_back(char('0' + int(number % 10)));
    if (digits.empty()) digits = "0";
    std::reverse(digits.begin(), digits.end());
    return digits;
}

}  // namespace

void UniqueIdentifiers::setRoot(const std::string& root) {
    const std::lock_guard guard(lock);
    currentRoot = root.empty() ? OFFIS_UID_ROOT : root;
}

std::string UniqueIdentifiers::make(const std::string& suffix) {
    std::string uid;
    {
        const std::lock_guard guard(lock);
        uid = currentRoot + ".";
    }
    if (uid.size() + fewestDigits + suffix.size() > longest) return {};
    // Cutting at the end keeps the first digit nonzero. A 40-character prefix, dot included, and a
    // suffix of 4 leave 20 digits; with a prefix of 20 all 39 possible digits fit.
    return uid + randomNumber().substr(0, longest - uid.size() - suffix.size()) + suffix;
}
