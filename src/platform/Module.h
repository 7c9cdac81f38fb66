#pragma once

#include <QMap>
#include <QString>

/// A module that is loaded at run time. Settings and calls name it "X.dll"; the file is libX.so beside the
/// program or in its folder Library. An absolute path to a file stands for itself; any other folder in front
/// of the name is ignored. A loaded module stays for the life of the process: its threads and registrations
/// would outlive its code.
class Module {
public:
    explicit Module(const QString& name);

    /// False with a reason in errorString() when the file is missing or does not load.
    bool load();
    bool isLoaded() const { return m_handle != nullptr; }
    QString errorString() const { return m_error; }
    QString fileName() const { return m_file; }

    /// The export of exactly this name, as a function of type F; null when it is not there.
    template <class F>
    F resolve(const char* name) const {
        return reinterpret_cast<F>(address(name));
    }

    /// The file that a module's name stands for, or an empty text.
    static QString find(const QString& name);

    /// The version values ("FileVersion", "ProductName", ...) that the build wrote into a program or module,
    /// read without loading it. Empty when there are none.
    static QMap<QString, QString> versionValues(const QString& file);

private:
    void* address(const char* name) const;

    QString m_file;
    QString m_error;
    void* m_handle = nullptr;
};
