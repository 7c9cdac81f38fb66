/*
 * Checks an INI reader and writer that keeps the lines of a file and changes only those it must.
 * Values are looked up in memory; UpdateFile writes them back, and only if something differs. The
 * tests compare whole files byte by byte, so comments, order, spacing and encoding of the result
 * are fixed here as well.
 */
#include <QDir>

#include "CoreInstallation.h"
#include "core/IniFile.h"

namespace {

using IniFiles = CoreInstallation;

// Puts the mark for little-endian UTF-16 in front of the characters as they lie in memory, so it
// is right on little-endian machines. Each unit takes two bytes.
QByteArray utf16Of(const QString& text) {
    return "\xFF\xFE" + QByteArray(reinterpret_cast<const char*>(text.utf16()), text.size() * 2);
}

}  // namespace

TEST_F(IniFiles, ReadAnyEncodingSpellingAndLayout) {
    // All letters exist in Latin-1, so the same text can be written in each of the encodings
    // below.
    const QString text = QString::fromUtf8(
        "; comment\nstray=1\n[[Transfer Syntaxes]]\n  Größe =  12 \r\n#Hash = yes\n;Off=1\nEmpty=\nBare\n"
        "Size=4\nsize=5\n[Other]\nText = a = b ; "
        "c\nWrong=12x\nYes=7\n[OTHER]\nText=second\n");
    const std::pair<const char*, QByteArray> encodings[] = {
        {"UTF-8", text.toUtf8()},
        {"UTF-8 with mark", "\xEF\xBB\xBF" + text.toUtf8()},
        {"UTF-16", utf16Of(text)},
        {"Windows-1252", text.toLatin1()},
    };
    for (const auto& [name, bytes] : encodings) {
        SCOPED_TRACE(name);
        Write(Data("x.ini"), bytes);
        const IniFile file(Data("x.ini"));
        EXPECT_EQ(file.FileState(), IniFile::Loaded);
        // Only the outer brackets are removed from a section name. Sections that differ only in
        // case are both listed, although lookups ignore case.
        EXPECT_EQ(file.ReadSections(), QStringList({"[Transfer Syntaxes]", "Other", "OTHER"}));
        const QString section = "[transfer syntaxes]";
        // Case is compared letter by letter: ß does not equal SS, but the Ö matches its small
        // form.
        EXPECT_EQ(file.ReadInteger(section, QString::fromUtf8("GRÖSSE"), -1), -1);
        EXPECT_EQ(file.ReadInteger(section, QString::fromUtf8("GRÖßE"), -1), 12);
        EXPECT_EQ(file.ReadSection(section),
                  QStringList({QString::fromUtf8("Größe"), "#Hash", "Empty", "Bare", "Size", "size"}));
        // An empty value is still a value, so the default is not used.
        EXPECT_EQ(file.ReadString(section, "Empty", "default"), "");
        // Of several equal keys the first one counts, and the same holds for sections: "Text"
        // comes from "Other", not from "OTHER".
        EXPECT_EQ(file.ReadString(section, "SIZE"), "4");
        EXPECT_EQ(file.ReadString("other", "TEXT"), "a = b ; c");
        // The whole text must be a number; "12x" is not cut down to 12 but gives the default.
        EXPECT_EQ(file.ReadInteger("Other", "Wrong", 3), 3);
        EXPECT_TRUE(file.ReadBool("Other", "Yes"));
        EXPECT_FALSE(file.ValueExists("", "stray"));
    }
}

TEST_F(IniFiles, AChangeTouchesItsOwnLineOnly) {
    Write(Data("x.ini"), "; about\n[A]\n  One =  1\nTwo=2\n\n; about B\n[B]\nThree=3\n");
    IniFile file(Data("x.ini"));
    // A line break in a value would start a new line in the file, so it becomes a space.
    file.WriteString("a", "TWO", "zwei\nZeilen");
    file.WriteString("A", "New", "n");
    file.WriteInteger("C", "=Four", 4);
    file.DeleteKey("B", "three");
    ASSERT_TRUE(file.UpdateFile());
    // A changed file is written as UTF-16 with CRLF, whatever it was before. The new key stands
    // behind the last key of its section, before the empty line that separates the next one.
    EXPECT_EQ(
        Read(Data("x.ini")),
        utf16Of(
            "; about\r\n[A]\r\n  One =  1\r\nTwo=zwei Zeilen\r\nNew=n\r\n\r\n; about B\r\n[B]\r\n\r\n[C]\r\n"
            "=Four=4\r\n"));
}

TEST_F(IniFiles, WithoutAChangeNothingIsWritten) {
    const QByteArray before = "[A]\nOne = 1\n";
    Write(Data("x.ini"), before);
    IniFile file(Data("x.ini"));
    // The value is the same as before, so this is no change, and the file keeps its encoding and
    // the spaces around "=".
    file.WriteInteger("A", "One", 1);
    EXPECT_TRUE(file.UpdateFile());
    EXPECT_EQ(Read(Data("x.ini")), before);
}

TEST_F(IniFiles, KeysAreFoundAfterOthersWereDeletedOrAdded) {
    IniFile file;
    for (int i = 0; i < 5; ++i) file.WriteInteger("S", "Key" + QString::number(i), i);
    // Deleting moves the later keys forward and adding "Key1" again puts it at the end, so a
    // lookup by remembered positions would go wrong here.
    file.DeleteKey("S", "key1");
    file.WriteInteger("S", "Key1", 11);
    file.EraseSection("none");
    for (const auto& [key, value] : {std::pair("key0", 0), {"KEY1", 11}, {"key2", 2}, {"key4", 4}})
        EXPECT_EQ(file.ReadInteger("s", key, -1), value) << key;
    file.EraseSection("s");
    EXPECT_FALSE(file.SectionExists("S"));
}

TEST_F(IniFiles, WhatIsDeletedIsGoneAlsoWhenItStoodThereTwice) {
    // Removing only the first "One" or "[B]" would bring the second to light, and the deleted
    // value would seem to return.
    Write(Data("x.ini"), "[A]\nOne=1\nTwo=2\none=3\n[B]\nThree=3\n[C]\n[b]\nThree=4\n");
    IniFile file(Data("x.ini"));
    file.DeleteKey("A", "One");
    file.EraseSection("B");
    EXPECT_FALSE(file.ValueExists("A", "One"));
    EXPECT_FALSE(file.SectionExists("B"));
    ASSERT_TRUE(file.UpdateFile());
    EXPECT_EQ(Read(Data("x.ini")), utf16Of("[A]\r\nTwo=2\r\n[C]\r\n"));
}

TEST_F(IniFiles, AnUnreadableFileIsKeptBesideTheNewOne) {
    // Such bytes can be read from the disc but are not a text, which is why the state is
    // Unreadable and not Missing.
    const QByteArray zeros(300, '\0');
    Write(Data("x.ini"), zeros);
    IniFile file(Data("x.ini"));
    EXPECT_EQ(file.FileState(), IniFile::Unreadable);
    file.WriteInteger("A", "One", 1);
    ASSERT_TRUE(file.UpdateFile());

    EXPECT_EQ(IniFile(Data("x.ini")).ReadInteger("A", "One"), 1);
    const QStringList kept = QDir(Data("")).entryList({"x.ini.damaged-*"});
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(Read(Data(kept[0])), zeros);
    EXPECT_TRUE(Logged().join('\n').contains(kept[0]));
}

TEST_F(IniFiles, AFailedSaveIsToldAndLeavesTheFile) {
    IniFile file(Data("missing/x.ini"));
    // A file that does not exist is a normal start; only saving fails, since its folder is missing
    // too.
    EXPECT_EQ(file.FileState(), IniFile::Missing);
    file.WriteInteger("A", "One", 1);
    EXPECT_FALSE(file.UpdateFile());
    EXPECT_FALSE(Logged().isEmpty());
}
