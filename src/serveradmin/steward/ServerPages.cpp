/*
 * Builds settings pages for the storage server, its overflow and its auto-routing from lists of
 * rows, in which a row can tie a control to an entry of the configuration. CSettingsPage takes the
 * rows, and several pages add nothing to them. Fields are found by a short name, which is the part
 * of the key after the '@' or the name given in the row; enabledBy uses these names too. Two pages
 * also replace the functions that show or read a field, where the file and the screen differ. The
 * general server page checks its port and folders before it is left.
 */
#include "serveradmin/steward/ServerPages.h"

#include <QCheckBox>
#include <QDir>
#include <QTcpServer>

#include "serveradmin/model/DcmConfiguration.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/steward/Fields.h"
#include "ui/FileDialogs.h"
#include "ui/language/Language.h"

namespace {

using Row = SettingRow;

// Makes a row text from a caption number. Texts without a number are written out where they are
// used, with 0, a language key and the English words.
SettingText caption(int id) {
    return {.caption = id};
}

// The caption numbers in which the two logging pages differ. The constructors fill it by position,
// so the order of the members counts: {2201, 2202, 2203, 2204} makes 2203 the label of the log
// file and 2204 the text for a missing level.
struct LoggingCaptions {
    int enabled, level, file, levelMissing;
};

// Describes a logging page once for the server and once more for auto-routing, which keep the same
// settings under different keys. The rows name their switch as "enabled", so the key passed first
// has to end in "@enabled", or the other rows would refer to a field that does not exist.
QList<SettingRow> loggingRows(const char* enabled, const char* level, const char* size, const char* count,
                              const char* file, const LoggingCaptions& captions) {
    // The number is the value of the setting and the name is what the user sees: choosing WARNING
    // gives 30000.
    const QList<SettingChoice> levels{{.value = 0, .name = "TRACE"},     {.value = 10000, .name = "DEBUG"},
                                      {.value = 20000, .name = "INFO"},  {.value = 30000, .name = "WARNING"},
                                      {.value = 40000, .name = "ERROR"}, {.value = 50000, .name = "FATAL"},
                                      {.value = 60000, .name = "OFF"}};
    return {
        {.kind = Row::Check, .text = caption(captions.enabled), .key = enabled},
        {.kind = Row::List,
         .text = caption(captions.level),
         .key = level,
         .span = 2,
         .choices = levels,
         .enabledBy = "enabled",
         .missing = captions.levelMissing},
        {.kind = Row::Number, .text = caption(2206), .key = size, .span = 1, .enabledBy = "enabled"},
        {.kind = Row::Number, .text = caption(2207), .key = count, .span = 1, .enabledBy = "enabled"},
        {.kind = Row::FixedText, .text = caption(captions.file), .key = file, .enabledBy = "enabled"},
    };
}

// Describes the page in groups that each begin with a heading. A switch comes before the rows it
// enables, such as "datapadding" before the two padding lengths, and these rows name it by the
// part of its key after the '@'. A key that is renamed here has to be renamed in enabledBy as
// well.
QList<SettingRow> advancedRows() {
    // These texts have no caption number, hence the 0. They have a language key and English words
    // instead.
    const SettingText sendTimeout{0, "StewardSendTimeout", "Socket send timeout in seconds"};
    const SettingText receiveTimeout{0, "StewardReceiveTimeout", "Socket receive timeout in seconds"};
    // The value is the DICOM term for the character set and has to keep this exact spelling,
    // including the space. The name is for the user only. The list that uses these choices has no
    // text of its own, since it belongs to the "addcharset" check box before it.
    const QList<SettingChoice> charsets{{.value = "ISO_IR 100", .name = "Latin1 (ISO_IR 100)"},
                                        {.value = "ISO_IR 101", .name = "Latin-2 (ISO_IR 101)"},
                                        {.value = "ISO_IR 109", .name = "Latin-3 (ISO_IR 109)"},
                                        {.value = "ISO_IR 110", .name = "Latin-4 (ISO_IR 110)"},
                                        {.value = "ISO_IR 144", .name = "Cyrillic (ISO_IR 144)"},
                                        {.value = "ISO_IR 127", .name = "Arabic (ISO_IR 127)"},
                                        {.value = "ISO_IR 126", .name = "Greek (ISO_IR 126)"},
                                        {.value = "ISO_IR 138", .name = "Hebrew (ISO_IR 138)"},
                                        {.value = "ISO_IR 148", .name = "Latin-5 (ISO_IR 148)"},
                                        {.value = "ISO_IR 13", .name = "Japanese (ISO_IR 13)"},
                                        {.value = "ISO_IR 166", .name = "Thai (ISO_IR 166)"},
                                        {.value = "ISO_IR 192", .name = "UTF-8 (ISO_IR 192)"}};
    // The values run against the order of the list: the first entry stands for 3 and the last for
    // 1. The position of an entry therefore cannot serve as its value.
    const QList<SettingChoice> groupLengths{{.value = 3, .text = caption(2519)},
                                            {.value = 2, .text = caption(2520)},
                                            {.value = 1, .text = caption(2521)}};
    const QList<SettingChoice> lengths{{.value = 0, .text = caption(2522)},
                                       {.value = 1, .text = caption(2523)}};
    constexpr int maxThreads = 100;  // the most that the server allows
    // clang-format off
    return {
        {.kind = Row::Heading, .text = caption(2528)},
        {.kind = Row::Check, .text = caption(2506), .key = "server/advanced@multithreaded", .span = 2},
        {.kind = Row::Check, .text = caption(2508), .key = "server/advanced@enablehostlookup", .span = 2},
        {.kind = Row::Number, .text = caption(2504), .key = "server/advanced@maxassociations", .span = 1, .highest = maxThreads, .enabledBy = "multithreaded"},
        {.kind = Row::Number, .text = caption(2501), .key = "server/advanced@acsetimeout", .span = 1},
        {.kind = Row::Number, .text = caption(2502), .key = "server/advanced@dimsetimeout", .span = 1},
        {.kind = Row::Number, .text = caption(2503), .key = "server/advanced@maxpdu", .span = 1},
        {.kind = Row::Number, .text = sendTimeout, .key = "server/advanced@sendtimeout", .span = 2},
        {.kind = Row::Number, .text = receiveTimeout, .key = "server/advanced@receivetimeout", .span = 2},

        {.kind = Row::Heading, .text = caption(2529)},
        {.kind = Row::Check, .text = caption(2507), .key = "server/advanced@ignoreparsingerrors", .span = 2},
        {.kind = Row::Check, .text = caption(2509), .key = "server/advanced@uidpadding", .span = 2},
        {.kind = Row::Check, .text = caption(2510), .key = "server/advanced@oneimageperseries"},
        {.kind = Row::Check, .text = caption(2511), .key = "server/advanced@enablenewvr"},
        {.kind = Row::Check, .text = caption(2512), .key = "server/advanced@disableCP246"},
        {.kind = Row::Check, .text = caption(2513), .key = "server/advanced@datapadding", .span = 2},
        {.kind = Row::Number, .text = caption(2514), .key = "server/advanced@filepadding", .span = 1, .enabledBy = "datapadding"},
        {.kind = Row::Number, .text = caption(2515), .key = "server/advanced@itempadding", .span = 1, .enabledBy = "datapadding"},
        {.kind = Row::List, .text = caption(2516), .key = "server/advanced@grouplengthencoding", .span = 2, .choices = groupLengths},
        {.kind = Row::List, .text = caption(2517), .key = "server/advanced@encodingtype", .span = 2, .choices = lengths},
        {.kind = Row::Check, .text = caption(2526), .key = "server/advanced@addcharset", .span = 2},
        {.kind = Row::List, .key = "server/advanced@charset", .span = 2, .choices = charsets, .enabledBy = "addcharset", .missing = 2531},

        {.kind = Row::Heading, .text = caption(2530)},
        {.kind = Row::Check, .text = caption(2527), .key = "server/advanced@thumbnailenabled", .span = 2},
        {.kind = Row::Number, .text = caption(2505), .key = "server/advanced@thumbnailwidth", .span = 2, .enabledBy = "thumbnailenabled"},
    };
    // clang-format on
}

// The radio rows share one key and differ in their value. They stand in the order 0, 2, 1, so that
// mode 1 comes directly before the AE title, which is enabled in that mode only.
QList<SettingRow> routingRows() {
    // The check box with this text has no key, because the configuration has no entry for it. It
    // gets a name instead, by which the timeout row and the constructor of
    // CAdminPageRoutingGeneral find it. That constructor derives its state from the timeout
    // number.
    const SettingText connectionSwitch{0, "StewardConnectionTimeoutOn", "Enable connection timeout"};
    const SettingText connectionTimeout{0, "StewardConnectionTimeout", "Connection timeout in seconds"};
    // clang-format off
    return {
        {.kind = Row::Check, .text = caption(4101), .key = "autorouting/general@enabled"},
        {.kind = Row::Heading, .text = caption(4102)},
        {.kind = Row::Radio, .text = caption(4103), .key = "autorouting/general@mode", .value = 0, .missing = 4110},
        {.kind = Row::Radio, .text = caption(4106), .key = "autorouting/general@mode", .value = 2},
        {.kind = Row::Radio, .text = caption(4104), .key = "autorouting/general@mode", .span = 2, .value = 1},
        {.kind = Row::AETitle, .text = caption(4105), .key = "autorouting/general@aetitle", .span = 2, .enabledBy = "mode", .enabledWhen = 1, .missing = 2111},

        {.kind = Row::Heading, .text = caption(25)},
        {.kind = Row::Check, .text = caption(2506), .key = "autorouting/general@multithreaded", .span = 2},
        {.kind = Row::Number, .text = caption(2504), .key = "autorouting/general@maxassociations", .span = 2, .enabledBy = "multithreaded"},
        {.kind = Row::Check, .text = connectionSwitch, .span = 2, .name = "connectiontimeoutOn"},
        {.kind = Row::Number, .text = connectionTimeout, .key = "autorouting/general@connectiontimeout", .span = 2, .enabledBy = "connectiontimeoutOn"},
        {.kind = Row::Number, .text = caption(2501), .key = "autorouting/general@acsetimeout", .span = 1},
        {.kind = Row::Number, .text = caption(2502), .key = "autorouting/general@dimsetimeout", .span = 1},
        {.kind = Row::Number, .text = caption(2503), .key = "autorouting/general@maxpdu", .span = 2},

        {.kind = Row::Heading, .text = caption(4120)},
        {.kind = Row::Number, .text = caption(4121), .key = "autorouting/general@jpegquality", .span = 2},
        {.kind = Row::Number, .text = caption(4122), .key = "autorouting/general@j2kratio", .span = 2},
        {.kind = Row::Check, .text = caption(4123), .key = "autorouting/general@createinstanceuid", .span = 2},
        {.kind = Row::Check, .text = caption(4124), .key = "autorouting/general@converttosc", .span = 2},

        {.kind = Row::Heading, .text = caption(4107)},
        {.kind = Row::Number, .text = caption(4108), .key = "autorouting/general@retries", .span = 2},
        {.kind = Row::Number, .text = caption(4109), .key = "autorouting/general@waittime", .span = 2},
    };
    // clang-format on
}

}  // namespace

// Rows is called before the base class is built, so it may only store the page pointer in its
// callbacks and must not use the page yet. The callbacks use it later, when the user chooses a
// folder.
CAdminPageServerGeneral::CAdminPageServerGeneral(CAdminSheet* sheet) : CSettingsPage(sheet, 21, Rows(this)) {
    // An empty entry in the file stands for a default folder. The page shows this folder, but writes it only
    // when the user has changed it.
    const auto replaceEmpty = [this](const char* name, auto replacement) {
        Field& field = FieldOf(name);
        // The old function is copied into the new one before it is replaced. Calling field.show
        // from inside would make the function call itself without end. The replacement is worked
        // out when an empty value is shown, not here, where the fields have no values yet.
        field.show = [show = field.show, replacement](const QVariant& value) {
            show(value.toString().isEmpty() ? QVariant(replacement()) : value);
        };
    };
    replaceEmpty("imagebox", [] { return QString::fromStdString(GetDefaultDatabasePath()); });
    // An empty database entry is shown as the folder that the image box field holds at that
    // moment, so the image box has to be filled first; Rows lists it first. With /data/images in
    // that field, an empty database entry appears as /data/images too.
    replaceEmpty("database", [this] { return FieldOf("imagebox").read().toString(); });
}

// The list of formats belongs to storage format 0 and is disabled while the other radio button is
// chosen. Image box and database have different `missing` captions, 2112 and 2113, and
// OnKillActive uses the second to recognize the database field.
QList<SettingRow> CAdminPageServerGeneral::Rows(CAdminPageServerGeneral* page) {
    const QList<SettingChoice> formats{
        {.value = 0, .name = "Explicit Little Endian VR"}, {.value = 1, .name = "Implicit Little Endian VR"},
        {.value = 2, .name = "JPEG (lossless)"},           {.value = 3, .name = "JPEG 2000 (lossless)"},
        {.value = 4, .name = "JPEG-LS (lossless)"},        {.value = 5, .name = "RLE (lossless)"}};
    // Makes the callback for one folder field. Both fields share ChooseFolder and differ only in
    // the title of the dialog, 2116 or 2118.
    const auto choose = [page](int title) {
        return [page, title](QLineEdit* edit) { page->ChooseFolder(edit, title); };
    };
    // clang-format off
    return {
        {.kind = Row::Heading, .text = caption(2101)},
        {.kind = Row::AETitle, .text = caption(2102), .key = "server/general@aetitle", .span = 3, .missing = 2111},
        {.kind = Row::Number, .text = caption(2103), .key = "server/general@port", .span = 1},
        {.kind = Row::Heading, .text = caption(2104)},
        {.kind = Row::Text, .text = caption(2105), .key = "server/general@imagebox", .missing = 2112, .choose = choose(2116)},
        {.kind = Row::Text, .text = caption(2106), .key = "server/general@database", .missing = 2113, .choose = choose(2118)},
        {.kind = Row::Heading, .text = caption(2107)},
        {.kind = Row::Radio, .text = caption(2108), .key = "server/general@storageformat", .value = 0, .missing = 2114},
        {.kind = Row::List, .key = "server/general@storagexfer", .choices = formats, .enabledBy = "storageformat", .enabledWhen = 0, .missing = 2115},
        {.kind = Row::Radio, .text = caption(2109), .key = "server/general@storageformat", .value = 1},
        {.kind = Row::Note, .text = caption(2120)},
    };
    // clang-format on
}

// Lets the user choose a folder for one of two fields. The other gets the same path if it is empty.
void CAdminPageServerGeneral::ChooseFolder(QLineEdit* edit, int title) {
    QString folder = edit->text();
    // When no folder is chosen, both fields keep their text.
    if (!SelectFolder(Caption(title), {}, folder)) return;
    edit->setText(folder);
    // The loop can run over both fields, since the one just set is no longer empty and is passed
    // over. A database field that holds a folder or the word "direct" is left alone as well.
    for (const char* name : {"imagebox", "database"}) {
        Field& field = FieldOf(name);
        if (field.read().toString().isEmpty()) field.show(folder);
    }
}

// A database whose entry is empty is in the image box. When another image box is chosen, the present folder
// of the database is written, so that it stays there.
void CAdminPageServerGeneral::OnApply() {
    // Asks the configuration whether the entry is empty, because the field shows a folder even
    // then. Suppose the entry is empty and the image box changes from /a to /b: the database field
    // still shows /a. Forgetting what was shown makes that field count as changed, so /a is
    // written and the database does not move to /b.
    if (FieldOf("imagebox").IsTouched() && Configuration().server.general.database.empty())
        FieldOf("database").shown = {};
    // Has to come last, because the base class writes the fields and the test above needs the
    // configuration as it was before.
    CSettingsPage::OnApply();
}

// The checks of the base class come first, so the port is tried only after they have passed. The
// first check that fails ends the method, and the user gets one message at a time.
bool CAdminPageServerGeneral::OnKillActive() {
    if (!CSettingsPage::OnKillActive() || !IsPortUsable()) return false;
    // The server starts only with absolute folders.
    for (const auto& [name, text] : {std::pair("imagebox", 2112), std::pair("database", 2113)}) {
        const Field& field = FieldOf(name);
        const QString folder = field.read().toString();
        // Only the database may have the word "direct" in place of a folder. For the image box the
        // same word is treated as a path, and refused because it is not absolute.
        const bool isNone = field.row.missing == 2113 && folder == "direct";
        // Only a changed folder is checked, so an entry that was already in the file does not hold
        // the user on this page. The test is applied to what StoredFolder makes of the text, not
        // to the text as typed.
        if (field.IsTouched() && !isNone &&
            !QDir::isAbsolutePath(QString::fromStdString(StoredFolder(folder.toStdString()))))
            return Refuse(Caption(text), field.control);
    }
    return true;
}

// Whether the server can open the port. Only a new one is tried, since the running server holds its own. A
// service may open ports that its administrator may not.
bool CAdminPageServerGeneral::IsPortUsable() {
    const Field& field = FieldOf("port");
    const int port = field.read().toInt();
    if (!field.IsTouched()) return true;
    // Holds the port only during this call. The destructor closes it again, so the server can open
    // it afterwards.
    QTcpServer probe;
    const bool isService = Configuration().server.control.mode == 1;
    // For a service, only a port that is already in use counts as a failure. If port 104 is denied
    // for lack of rights, it passes in mode 1 and is refused in mode 0, where the server runs as a
    // program.
    if (probe.listen(QHostAddress::AnyIPv4, quint16(port)) ||
        (isService && probe.serverError() != QAbstractSocket::AddressInUseError))
        return true;
    return Refuse(
        TNyLocalize::Localize("PortNotFree", "This port cannot be used:") + ' ' + probe.errorString(),
        field.control);
}

// The keys are passed in the order of the parameters of loggingRows: switch, level, size, count
// and file. They are all plain strings, so the compiler does not notice two that are swapped.
CAdminPageServerLogging::CAdminPageServerLogging(CAdminSheet* sheet)
    : CSettingsPage(sheet, 22,
                    loggingRows("server/logging@enabled", "server/logging@loglevel", "server/logging@maxsize",
                                "server/logging@count", "server/logging@logfile", {2201, 2202, 2203, 2204})) {
}

// As on the general page, Rows gets the page before it is built and may only keep the pointer for
// later.
CAdminPageServerAssocControl::CAdminPageServerAssocControl(CAdminSheet* sheet)
    : CSettingsPage(sheet, 24, Rows(this)) {}

// The three radio rows set one mode. The file and the profile name belong together and can be
// entered in mode 2 only.
QList<SettingRow> CAdminPageServerAssocControl::Rows(CAdminPageServerAssocControl* page) {
    const auto choose = [page](QLineEdit* edit) {
        const QString file = OpenFileName(page, page->Caption(2403), edit->text());
        // An empty name means that no file was chosen, and the field then keeps its text.
        if (!file.isEmpty()) edit->setText(file);
    };
    const SettingText file{0, "StewardProfileFile", "Configuration file"};
    const SettingText profile{0, "StewardProfile", "Profile"};
    // clang-format off
    return {
        {.kind = Row::Radio, .text = caption(2401), .key = "server/assoccontrol@mode", .value = 0, .missing = 2404},
        {.kind = Row::Radio, .text = caption(2402), .key = "server/assoccontrol@mode", .value = 1},
        {.kind = Row::Radio, .text = caption(2403), .key = "server/assoccontrol@mode", .value = 2},
        {.kind = Row::Text, .text = file, .key = "server/assoccontrol@configfile", .enabledBy = "mode", .enabledWhen = 2, .missing = 2405, .choose = choose},
        {.kind = Row::Text, .text = profile, .key = "server/assoccontrol@profile", .enabledBy = "mode", .enabledWhen = 2, .missing = 2406},
    };
    // clang-format on
}

CAdminPageServerAdvanced::CAdminPageServerAdvanced(CAdminSheet* sheet)
    : CSettingsPage(sheet, 25, advancedRows()) {}

// Both radio rows write the same key, as 0 or 1. The number of days can be entered in mode 1 only
// and starts at 1, so 0 days cannot be set.
CAdminPageOverflowGeneral::CAdminPageOverflowGeneral(CAdminSheet* sheet)
    : CSettingsPage(sheet, 31,
                    {{.kind = Row::Radio,
                      .text = caption(3101),
                      .key = "overflow/general@mode",
                      .value = 0,
                      .missing = 3104},
                     {.kind = Row::Radio, .text = caption(3102), .key = "overflow/general@mode", .value = 1},
                     {.kind = Row::Number,
                      .text = caption(3103),
                      .key = "overflow/general@maxdayslocal",
                      .span = 2,
                      .lowest = 1,
                      .enabledBy = "mode",
                      .enabledWhen = 1},
                     {.kind = Row::Note, .text = caption(3105)}}) {}

CAdminPageRoutingGeneral::CAdminPageRoutingGeneral(CAdminSheet* sheet)
    : CSettingsPage(sheet, 41, routingRows()) {
    // A negative number in the file means that there is no limit. The box is then not ticked.
    constexpr int usual = 30;
    // Both casts depend on routingRows, which has to make this row a Check and the timeout a
    // Number. With another kind of control the cast would give a null pointer, which the code
    // below uses without a test.
    auto* box = qobject_cast<QCheckBox*>(FieldOf("connectiontimeoutOn").control);
    Field& timeout = FieldOf("connectiontimeout");
    auto* number = qobject_cast<CNumberEdit*>(timeout.control);
    // The range begins at 0 because the box, not the number, expresses that there is no limit. A 0
    // in the file is shown as a ticked box with the number 0.
    number->setRange(0, 10000);
    // While the box is not ticked, the result is -1, whatever the number says; a ticked box with
    // 45 gives 45. In the other direction, -1 clears the box and puts 30 into the number, so that
    // the user finds a usable value on ticking it.
    timeout.read = [box, number] { return box->isChecked() ? number->value() : -1; };
    timeout.show = [box, number](const QVariant& value) {
        box->setChecked(value.toInt() >= 0);
        number->setValue(value.toInt() >= 0 ? value.toInt() : usual);
    };
}

// Has the same rows as the server's logging page, but with the keys and captions of auto-routing.
// A change in loggingRows therefore affects both pages.
CAdminPageRoutingLogging::CAdminPageRoutingLogging(CAdminSheet* sheet)
    : CSettingsPage(sheet, 42,
                    loggingRows("autorouting/logging@enabled", "autorouting/logging@loglevel",
                                "autorouting/logging@maxsize", "autorouting/logging@count",
                                "autorouting/logging@logfile", {4201, 4202, 4203, 4204})) {}
