#pragma once

class BrowserPages;
class FileScan;
class LocalStudies;
class PatientTableModel;
class ProgressPanel;
class SearchMask;
class ServerWatch;
class StudySearch;
class StudyTable;
class StudyTableModel;
class TNyCustomForm;
class TViewerForm;

/// The parts that the browser's window shares with the classes that do its work. The window owns them, and
/// they outlive these classes.
struct BrowserParts {
    TNyCustomForm* window = nullptr;  ///< owner of dialogs and messages
    ServerWatch* server = nullptr;
    StudyTableModel* list = nullptr;
    StudyTable* table = nullptr;
    PatientTableModel* patients = nullptr;
    BrowserPages* pages = nullptr;
    SearchMask* mask = nullptr;
    ProgressPanel* progress = nullptr;
    StudySearch* search = nullptr;
    FileScan* scan = nullptr;
    LocalStudies* local = nullptr;
    TViewerForm* viewer = nullptr;  ///< null until the program's start has made it, and in tests
};
