/*
 * Keeps a configuration file as a TinyXML tree and reaches its values by section, group and
 * attribute name. Reading goes through find and findChild, which create nothing and give null for
 * what is missing; setAttribute and addChildToChild go through obtain, which adds the missing
 * levels. Changes stay in memory until saveFile writes the whole tree. The two functions at the
 * end turn an attribute's text into a value and accept the null that the getters return.
 */
#include "serveradmin/model/XmlParser.h"

#include <strings.h>
#include <tinyxml.h>

#include <QString>

#include "platform/SharedFolder.h"
#include "serveradmin/model/TextUtilities.h"

namespace {

// Accepts a null parent, so that lookups can be chained without checks. The match may be a node of
// another kind than an element, for which ToElement gives null.
TiXmlNode* childNamed(TiXmlNode* parent, const char* name) {
    for (TiXmlNode* child = parent ? parent->FirstChild() : nullptr; child; child = child->NextSibling())
        if (child->ValueStr() == name) return child;
    return nullptr;
}

// The parent takes ownership of the new element and deletes it with the tree.
TiXmlElement* appended(TiXmlNode* parent, const char* name) {
    return parent->LinkEndChild(new TiXmlElement(name))->ToElement();
}

TiXmlNode* childOrNew(TiXmlNode* parent, const char* name) {
    TiXmlNode* child = childNamed(parent, name);
    return child ? child : appended(parent, name);
}

}  // namespace

xmlparser::xmlparser() : m_document(std::make_unique<TiXmlDocument>()) {}
xmlparser::~xmlparser() = default;

bool xmlparser::loadFile(const std::string& path) {
    // The former tree is dropped even when loading fails, and texts returned from it become
    // invalid.
    m_document = std::make_unique<TiXmlDocument>();
    return m_document->LoadFile(path) && !m_document->NoChildren();
}

bool xmlparser::saveFile(const std::string& path, std::string* reason) const {
    TiXmlPrinter printer;
    m_document->Accept(&printer);
    SavedFile file(QString::fromStdString(path));
    // The whole text is built in memory first, so a short write shows as a count that differs from
    // this size.
    const qint64 size = qint64(printer.Size());
    // Only flush tells when the disc is full; commit does not.
    const bool saved = file.open(QIODevice::WriteOnly) && file.write(printer.CStr(), size) == size &&
                       file.flush() && file.commit();
    if (!saved && reason) *reason = file.errorString().toStdString();
    return saved;
}

const char* xmlparser::getRootName() const {
    const TiXmlElement* root = m_document->RootElement();
    return root ? root->Value() : nullptr;
}

void xmlparser::setRoot(const char* name) {
    // Renaming keeps the root's sections and attributes.
    if (TiXmlElement* root = m_document->RootElement())
        root->SetValue(name);
    else
        appended(m_document.get(), name);
}

TiXmlNode* xmlparser::find(const char* section, const char* group) const {
    return childNamed(childNamed(m_document->RootElement(), section), group);
}

// Gives null for a negative index, for one behind the last child, and for a child that is not an
// element. With a comment before two elements, index 0 gives null and index 1 the first element.
TiXmlElement* xmlparser::findChild(const char* section, const char* list, int index) const {
    TiXmlNode* parent = find(section, list);
    TiXmlNode* child = parent && index >= 0 ? parent->FirstChild() : nullptr;
    for (; child && index > 0; --index) child = child->NextSibling();
    return child ? child->ToElement() : nullptr;
}

TiXmlElement* xmlparser::obtain(const char* section, const char* group) {
    // Sections need a parent, so a new document gets a root with an empty name. A later setRoot
    // names it and keeps what is below.
    if (!m_document->RootElement()) setRoot("");
    return childOrNew(childOrNew(m_document->RootElement(), section), group)->ToElement();
}

const char* xmlparser::getAttribute(const char* section, const char* group, const char* attribute) const {
    const TiXmlNode* node = find(section, group);
    const TiXmlElement* element = node ? node->ToElement() : nullptr;
    return element ? element->Attribute(attribute) : nullptr;
}

const char* xmlparser::getChildAttribute(const char* section, const char* list, int index,
                                         const char* attribute) const {
    const TiXmlElement* child = findChild(section, list, index);
    return child ? child->Attribute(attribute) : nullptr;
}

// Counts the same nodes that findChild steps over, so indexes run from 0 to this number less 1.
int xmlparser::getNumberOfChilds(const char* section, const char* list) const {
    const TiXmlNode* parent = find(section, list);
    int count = 0;
    for (const TiXmlNode* child = parent ? parent->FirstChild() : nullptr; child;
         child = child->NextSibling())
        ++count;
    return count;
}

void xmlparser::setAttribute(const char* section, const char* group, const char* attribute,
                             const std::string& value) {
    if (TiXmlElement* element = obtain(section, group)) element->SetAttribute(attribute, value);
}

// The new child comes last, so its index for addAttributeToChildList is getNumberOfChilds less 1.
void xmlparser::addChildToChild(const char* section, const char* list, const char* child) {
    if (TiXmlElement* parent = obtain(section, list)) appended(parent, child);
}

void xmlparser::addAttributeToChildList(const char* section, const char* list, int index,
                                        const char* attribute, const std::string& value) {
    if (TiXmlElement* child = findChild(section, list, index)) child->SetAttribute(attribute, value);
}

// An empty text matches no word and so gives `current`, like a missing attribute.
bool ParseConfigBool(const char* text, bool current) {
    if (!text) return current;
    for (const char* word : {"1", "Y", "YES", "T", "TRUE", "ON"})
        if (strcasecmp(text, word) == 0) return true;
    for (const char* word : {"0", "N", "NO", "F", "FALSE", "OFF"})
        if (strcasecmp(text, word) == 0) return false;
    return current;
}

int ParseConfigInt(const char* text, int current, int lower, int upper) {
    if (!text || !*text) return current;
    const int value = TextToInteger(text);
    // A value out of bounds is not moved to the nearest bound: with bounds of 1 and 100, "250"
    // gives `current`.
    return value >= lower && value <= upper ? value : current;
}
