/*
 * Holds a sorted list of modality names without duplicates, reads it from a text file when
 * constructed and writes the whole list back after a change that took effect.
 */
#include "network/forms/WorklistModalities.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "platform/SharedFolder.h"

WorklistModalities::WorklistModalities(const QString& fileName)
    : m_fileName(fileName), m_names{"",   "CR", "CT", "DOC", "DX",  "MG", "MR",
                                    "NM", "OT", "RF", "US",  "WSD", "XA"} {
    QFile file(fileName);
    if (!SharedFolder::open(file, QIODevice::ReadOnly)) return;
    static const QRegularExpression lineEnd("\r?\n");
    QString text = DecodeFileText(file.readAll());
    // Save ends the last line too, so one line end goes before the split, or an extra empty name
    // would join the list. An empty first line stays, since the empty name is an entry of its own.
    if (text.endsWith('\n')) text.chop(text.endsWith("\r\n") ? 2 : 1);
    m_names = text.split(lineEnd);
    m_names.sort();
    m_names.removeDuplicates();
}

bool WorklistModalities::Add(const QString& name) {
    if (m_names.contains(name)) return false;
    m_names << name;
    m_names.sort();
    Save();
    return true;
}

void WorklistModalities::Remove(const QString& name) {
    if (m_names.removeAll(name) > 0) Save();
}

void WorklistModalities::Save() const {
    // Without the folder the change lasts only in memory.
    if (!QFileInfo(m_fileName).dir().exists()) return;
    try {
        WriteFile(m_fileName, (m_names.join("\r\n") + "\r\n").toUtf8());
    } catch (const Error& error) {
        TLogger::getInstance()->LogException("WorklistModalities", error);
    }
}
