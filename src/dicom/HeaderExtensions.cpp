/*
 * Turns a header object into indented XML and saves it, and gives group numbers readable names.
 * SaveHeaderAsXML starts a string with the XML declaration, lets XmlHeader append the elements,
 * and writes the whole at once. XmlHeader goes down the tree by recursion: WriteDataset gathers
 * the entries by group, WriteEntry writes one of them, and a sequence leads back to WriteDataset
 * for each item. Element values pass through plain, so that they fit the encoding of the file.
 */
#include "dicom/HeaderExtensions.h"

#include <QXmlStreamWriter>
#include <algorithm>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"

namespace {

struct GroupName {
    int group;
    const char* name;
};

// Holds even groups only, as HeaderGroupName answers odd ones before it looks here. The rows are
// searched from the front, so their order has no effect.
constexpr GroupName groupNames[] = {{0x0000, "Generic Group"},
                                    {0x0002, "Meta Element Group"},
                                    {0x0004, "File Set Group"},
                                    {0x0008, "Identifying Group"},
                                    {0x0010, "Patient Module Group"},
                                    {0x0012, "Clinical Trial Group"},
                                    {0x0018, "Acquisition Group"},
                                    {0x0020, "Study Module Group"},
                                    {0x0028, "Image Presentation Group"},
                                    {0x0032, "Study Group"},
                                    {0x0038, "Visit Group"},
                                    {0x003A, "Waveform Group"},
                                    {0x0040, "Modality Worklist Group"},
                                    {0x0050, "XRay Angio Device Group"},
                                    {0x0054, "Nuclear Medicine Group"},
                                    {0x0060, "Histogramm Group"},
                                    {0x0070, "Presentation State Group"},
                                    {0x0088, "Storage Group"},
                                    {0x1000, "ACR_NEMA 2C Code Table Group"},
                                    {0x1010, "ACR_NEMA 2C Zonal Map Group"},
                                    {0x2000, "Film Session Group"},
                                    {0x2010, "Film Box Group"},
                                    {0x2020, "Image Box Group"},
                                    {0x2030, "Annotation Group"},
                                    {0x2040, "Overlay Box Group"},
                                    {0x2050, "Presentation LUT Group"},
                                    {0x2100, "Print Job Group"},
                                    {0x2110, "Printer Group"},
                                    {0x2120, "Queue Group"},
                                    {0x2130, "Printer Content Group"},
                                    {0x3002, "RT Image Group"},
                                    {0x3004, "RT Dose Group"},
                                    {0x3006, "RT Structure Set Group"},
                                    {0x3008, "RT Measured Dose Group"},
                                    {0x300A, "RT Plan Group"},
                                    {0x300C, "RT Relationship Group"},
                                    {0x300E, "RT Approval Group"},
                                    {0x4000, "ACR_NEMA Text Group"},
                                    {0x4008, "Results Group"},
                                    {0x5000, "Curve Group"},
                                    {0x5200, "Function Group"},
                                    {0x6000, "Overlay Group"},
                                    {0x7F00, "ACR_NEMA 2C Variable Pixel Data Group"},
                                    {0x7FE0, "Pixel Data Group"},
                                    {0xFFFA, "Digital Signature Group"}};

// Keeps digits, the letters A to Z in both cases and the signs in others, and puts a dot for each
// other character, line breaks and control characters included: "Fuß^links" becomes "Fuß.links".
// All that stays lies within Latin-1, so the later conversion loses nothing of it.
QString plain(const QString& value) {
    static const QString others = QString::fromUtf8(" !+-/?\\ÄÖÜßäöü");
    QString text = value;
    for (QChar& letter : text) {
        const ushort code = letter.unicode();
        const bool isPlain =
            (code >= '0' && code <= '9') || (code >= 'A' && code <= 'Z') || (code >= 'a' && code <= 'z');
        if (!isPlain && !others.contains(letter)) letter = '.';
    }
    return text;
}

class XmlHeader {
public:
    // The writer appends to what the string already holds and keeps the pointer, so the string
    // must outlive this object.
    explicit XmlHeader(QString* text) : m_xml(text) { m_xml.setAutoFormatting(true); }

    void Write(const TdcmHdrObj& header) {
        m_xml.writeStartElement("file-format");
        WriteDataset(header);
        m_xml.writeEndElement();
    }

private:
    void WriteDataset(const TdcmHdrObj& dataset) {
        // -1 stands for no open group. A group element opens where the group number changes, so
        // the entries have to come sorted by group: 0008, 0010, 0010 give two group elements,
        // while 0010, 0008, 0010 would give three.
        int group = -1;
        for (const TdcmHdrObj::Entry& entry : dataset.Entries()) {
            if (entry.Tag().Group != group) {
                if (group >= 0) m_xml.writeEndElement();
                group = entry.Tag().Group;
                m_xml.writeStartElement("Group_" + FormatTagKey(group).mid(1));
                m_xml.writeAttribute("name", HeaderGroupName(group));
            }
            m_xml.writeStartElement("Element_" + FormatTagKey(entry.Tag().Element).mid(1));
            WriteEntry(dataset, entry);
            m_xml.writeEndElement();
        }
        // Closes the last group; an empty dataset has opened none.
        if (group >= 0) m_xml.writeEndElement();
    }

    void WriteEntry(const TdcmHdrObj& dataset, const TdcmHdrObj::Entry& entry) {
        // Pixel data are tested first because compressed ones are a sequence too, whose items hold
        // bytes and no elements. In each branch the attributes come before text and children,
        // since the stream writer takes them only directly after a start element.
        if (entry.Tag() == Tag::PixelData) {
            WriteFacts("PixelData", "OB/OW", "1");
            m_xml.writeCharacters("not included in XML output");
        } else if (entry.sequence) {
            WriteFacts(entry.sequence->SequenceName(), "SQ", "1");
            for (int number = 1; number <= entry.sequence->ItemsCount(); ++number) {
                m_xml.writeStartElement(QStringLiteral("Item_%1").arg(number));
                WriteDataset(*entry.sequence->GetSequenceItem(number));
                m_xml.writeEndElement();
            }
        } else {
            WriteFacts(entry.tag->Name(), entry.tag->VR(), entry.tag->VM());
            m_xml.writeCharacters(plain(dataset.ReadTagValue(entry.Tag())));
        }
    }

    void WriteFacts(const QString& name, const QString& vr, const QString& vm) {
        m_xml.writeAttribute("name", name);
        m_xml.writeAttribute("VR", vr);
        m_xml.writeAttribute("VM", vm);
    }

    QXmlStreamWriter m_xml;
};

}  // namespace

QString HeaderGroupName(int group) {
    // Odd groups are settled before the search, so 0x0029 is private, while an even number without
    // a row, such as 0x0006, is unknown.
    if (group % 2) return "Private Group";
    const auto* found = std::find_if(std::begin(groupNames), std::end(groupNames),
                                     [group](const GroupName& entry) { return entry.group == group; });
    return found == std::end(groupNames) ? "Unknown Group" : found->name;
}

bool SaveHeaderAsXML(const TdcmHdrObj& header, const QString& fileName) {
    // Written by hand, because the declaration must name the encoding that toLatin1 produces
    // below.
    QString text = "<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?>";
    XmlHeader(&text).Write(header);
    try {
        // An Error thrown while writing ends here as a log entry and false; other exceptions pass
        // through.
        WriteFile(fileName, text.toLatin1() + '\n');
        return true;
    } catch (const Error& e) {
        TLogger::getInstance()->LogError(e.Message(), "SaveAsXML");
        return false;
    }
}
