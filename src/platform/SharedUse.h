#pragma once

#include <QString>

/// Tells whether other programs use something that must not be replaced under them. Programs that use it hold
/// a share; a program that replaces it must be the only user. Both end with the process, however that ends.
class SharedUse {
public:
    /// `path` is a file that stands for what is shared. It is made when missing, and stays empty.
    explicit SharedUse(const QString& path);
    ~SharedUse();
    SharedUse(const SharedUse&) = delete;
    SharedUse& operator=(const SharedUse&) = delete;

    /// Takes a share. Waits up to `timeoutMs` while another program is the only user; false when it still is.
    bool Share(int timeoutMs);
    /// Makes this program the only user. False while another program has a share or is the only user.
    bool BeAlone();

private:
    int m_file;
};
