#pragma once

#include <QString>

/// Tells whether other programs use something that must not be replaced under them: whoever uses it holds a
/// share, and who wants to replace it must be alone. Both end with the process, however that ends.
class SharedUse {
public:
    /// `path` is a file that stands for the thing; it is made and stays empty.
    explicit SharedUse(const QString& path);
    ~SharedUse();
    SharedUse(const SharedUse&) = delete;
    SharedUse& operator=(const SharedUse&) = delete;

    /// Takes a share. Waits up to `timeoutMs` while another program is alone with it; false when it still is.
    bool Share(int timeoutMs);
    /// Makes this program the only one that may use the thing. False while another program has a share or is
    /// alone.
    bool BeAlone();

private:
    int m_file;
};
