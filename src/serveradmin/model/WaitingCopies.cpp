#include "serveradmin/model/WaitingCopies.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QMap>

#include "platform/SharedFolder.h"
#include "serveradmin/model/ServerFolders.h"

// The format of the notes: the first line of a file names the node. Each object that has to be sent adds a
// line "+" with its study, and each that is done a line "-".

namespace {

QDir folder() {
    return QDir(QString::fromStdString(GetServerPath()) + "Forwarding");
}

}  // namespace

WaitingCopies::WaitingCopies(const std::string& name, const std::string& destination)
    : m_file(folder().filePath(QString::number(QCoreApplication::applicationPid()) + '-' +
                               QString::fromStdString(name))) {
    QDir().mkpath(folder().path());
    note(destination);
}

WaitingCopies::~WaitingCopies() {
    QFile::remove(m_file);
}

// Appends a line to the file. The file is opened for each line, since thousands of notes can exist, and each
// open file would take the place of a sender.
void WaitingCopies::note(const std::string& line) const {
    QFile file(m_file);
    if (SharedFolder::open(file, QFile::Append | QFile::Unbuffered)) file.write((line + '\n').c_str());
}

void WaitingCopies::Add(const std::string& study) {
    note('+' + study);
}

void WaitingCopies::Remove(const std::string& study) {
    note('-' + study);
}

QList<WaitingCopies::Copies> WaitingCopies::All() {
    QMap<std::pair<QString, QString>, int> counts;
    for (const QString& name : folder().entryList(QDir::Files)) {
        QFile file(folder().filePath(name));
        if (!file.open(QFile::ReadOnly)) continue;
        const QString destination = QString::fromUtf8(file.readLine()).trimmed();
        while (!file.atEnd()) {
            const QString line = QString::fromUtf8(file.readLine()).trimmed();
            counts[{destination, line.mid(1)}] += line.startsWith('+') ? 1 : -1;
        }
    }
    QList<Copies> copies;
    for (auto [key, count] : counts.asKeyValueRange())
        if (count > 0) copies << Copies{key.first, key.second, count};
    return copies;
}

QList<WaitingCopies::Copies> WaitingCopies::TakeFormer() {
    const QList<Copies> copies = All();
    folder().removeRecursively();
    return copies;
}
