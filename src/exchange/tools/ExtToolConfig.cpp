/*
 * Reads and writes the list of outside programs as XML. Loading collects the child elements of a
 * configuration as names and texts, and configOf turns these into a TExtToolConfig or throws;
 * saving goes the other way through xmlOf. Both share m_isUnreadable: loading sets it when
 * something had to be left out, and saving then keeps the old file before it writes a new one.
 */
#include "exchange/tools/ExtToolConfig.h"

#include <QFile>
#include <QXmlStreamReader>
#include <QXmlStreamWriter>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Logger.h"

namespace {

// A missing element gives an empty text, which is no number either, so both cases throw.
int numberOf(const QHash<QString, QString>& values, const char* name) {
    bool isNumber = false;
    const int number = values.value(name).trimmed().toInt(&isNumber);
    if (!isNumber) throw Error(QString("%1 is no number: \"%2\"").arg(name, values.value(name)));
    return number;
}

// Accepts the two words in any case as well as numbers: "-1", as xmlOf writes it, is not 0 and
// gives true. An empty or missing value throws in numberOf.
bool flagOf(const QHash<QString, QString>& values, const char* name) {
    const QString text = values.value(name).trimmed().toLower();
    if (text == "true" || text == "false") return text == "true";
    return numberOf(values, name) != 0;
}

TExtToolConfig configOf(const QHash<QString, QString>& values) {
    return {.FName = values.value("Name"),
            .FTransferType = TTransferType(numberOf(values, "TransferType")),
            .FTransferLevel = TTransferLevel(numberOf(values, "TransferLevel")),
            .Target = values.value("Target"),
            .ExternalCall = values.value("ExternalCall"),
            .DICOMDIRShallBeWritten = flagOf(values, "WriteDICOMDIR")};
}

QByteArray xmlOf(const QList<TExtToolConfig>& configs) {
    QByteArray text;
    QXmlStreamWriter xml(&text);
    xml.setAutoFormatting(true);
    xml.writeStartDocument();
    xml.writeStartElement("ExternalConfigurations");
    for (const TExtToolConfig& config : configs) {
        xml.writeStartElement("Configuration");
        xml.writeTextElement("Name", config.FName);
        xml.writeTextElement("TransferType", QString::number(config.FTransferType));
        xml.writeTextElement("TransferLevel", QString::number(config.FTransferLevel));
        xml.writeTextElement("Target", config.Target);
        xml.writeTextElement("WriteDICOMDIR", config.DICOMDIRShallBeWritten ? "-1" : "0");
        xml.writeTextElement("ExternalCall", config.ExternalCall);
        xml.writeEndElement();
    }
    xml.writeEndDocument();
    return text;
}

}  // namespace

// ToolHandOver.cpp pairs these names with values by position, so a change of order or number has
// to be made in valueOf, too.
QStringList TExtToolConfig::Variables() {
    return {"@FileName",         "@FileDirectory",     "@PatientID",     "@AccessionNumber",
            "@StudyInstanceUID", "@SeriesInstanceUID", "@SOPInstanceUID"};
}

void TExtToolConfigSetup::LoadExternalToolConfigurations() {
    QFile file(GetExternalFilePath());
    // Folder and name are joined without a separator, so the folder must end with one.
    if (!file.exists() && !m_givenFolder.isEmpty()) file.setFileName(m_givenFolder + "ExternalTools.xml");
    if (!file.exists()) return;
    constexpr char source[] = "GetConfigListFromXML";
    // Cleared before reading, so a file with broken XML leaves an empty list, not the earlier one.
    Configurations.clear();
    m_isUnreadable = false;
    QList<TExtToolConfig> found;
    file.open(QIODevice::ReadOnly);
    QXmlStreamReader xml(&file);
    xml.readNextStartElement();
    for (int number = 0; xml.readNextStartElement(); ++number) {
        QHash<QString, QString> values;
        while (xml.readNextStartElement()) {
            const QString name = xml.name().toString();
            values.insert(name, xml.readElementText(QXmlStreamReader::SkipChildElements));
        }
        try {
            // After an XML error the values can be incomplete, and converting them could log a
            // second message about a missing number.
            if (!xml.hasError()) found << configOf(values);
        } catch (const std::exception& e) {
            m_isUnreadable = true;
            TLogger::getInstance()->LogException(source, e,
                                                 QString("Loading failed for node number %1").arg(number));
        }
    }
    if (!xml.hasError()) {
        Configurations = found;
        return;
    }
    m_isUnreadable = true;
    TLogger::getInstance()->LogException(source, Error(GetExternalFilePath() + ": " + xml.errorString()));
}

bool TExtToolConfigSetup::SaveConfigurations() {
    if (!CreateDirectoryLogged(PathToExternalFolder)) return false;
    try {
        // A failure to keep the old file ends the save before anything is written, and the flag
        // stays set for the next attempt.
        if (m_isUnreadable && QFile::exists(GetExternalFilePath()) &&
            KeepUnreadableFile(GetExternalFilePath()).isEmpty())
            throw Error("The damaged file could not be kept");
        m_isUnreadable = false;
        WriteFile(GetExternalFilePath(), xmlOf(Configurations));
        return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("SaveConfigListToXML", e);
        return false;
    }
}

// The first of equal names wins. The pointer leads into Configurations, so it must not be used
// after that list is changed or loaded again.
const TExtToolConfig* TExtToolConfigSetup::GetConfig(const QString& name) const {
    for (const TExtToolConfig& config : Configurations)
        if (config.FName == name) return &config;
    return nullptr;
}

QStringList TExtToolConfigSetup::GetConfigNames() const {
    QStringList names;
    for (const TExtToolConfig& config : Configurations) names << config.FName;
    return names;
}
