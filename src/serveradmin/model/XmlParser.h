#pragma once

#include <memory>
#include <string>

class TiXmlDocument;
class TiXmlElement;
class TiXmlNode;

/// A configuration file as a tree of three levels: the root, its sections, their groups. Values are
/// attributes of a group, and a list is a group with children. Names are compared exactly; of several equal
/// ones the first counts. A returned text is valid until the document is changed. To be used by one thread at
/// a time.
class xmlparser {
public:
    xmlparser();
    virtual ~xmlparser();

    /// False when the file cannot be read as XML or holds nothing.
    bool loadFile(const std::string& path);
    /// Writes the file. On failure a former one stays as it was, and `reason` tells why.
    bool saveFile(const std::string& path, std::string* reason = nullptr) const;

    /// Null when there is no root element.
    const char* getRootName() const;
    /// Names the root element and creates it where it is missing.
    void setRoot(const char* name);

    /// The attribute's value; null when section, group or attribute is missing.
    const char* getAttribute(const char* section, const char* group, const char* attribute) const;
    /// An attribute of a list's child. Children of every kind, comments too, count for `index`.
    const char* getChildAttribute(const char* section, const char* list, int index,
                                  const char* attribute) const;
    int getNumberOfChilds(const char* section, const char* list) const;

    /// Sets an attribute, and creates its section and group where they are missing.
    void setAttribute(const char* section, const char* group, const char* attribute,
                      const std::string& value);
    /// Appends a new child to a list, which is created where it is missing.
    void addChildToChild(const char* section, const char* list, const char* child);
    /// Sets an attribute of a list's child. Does nothing when there is no such child.
    void addAttributeToChildList(const char* section, const char* list, int index, const char* attribute,
                                 const std::string& value);

private:
    TiXmlNode* find(const char* section, const char* group) const;
    TiXmlElement* findChild(const char* section, const char* list, int index) const;
    TiXmlElement* obtain(const char* section, const char* group);

    std::unique_ptr<TiXmlDocument> m_document;
};

/// Understands "1", "Y", "YES", "T", "TRUE", "ON" and their opposites, in any letter case. Returns `current`
/// for anything else.
bool ParseConfigBool(const char* text, bool current);
/// Returns `current` when the text is missing, empty or not within the bounds.
int ParseConfigInt(const char* text, int current, int lower, int upper);
