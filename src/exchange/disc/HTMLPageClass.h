#pragma once

#include <QMap>
#include <QSize>
#include <QStringList>
#include <array>

/// The pages by which a disc is read in a web browser: INDEX.HTM in its root, in IHE_PDI/ a page for each
/// study and series and OBJECTS.HTM, which lists every DICOM object. They are put together in memory and
/// written at the end. Links are spelled exactly as the files are; whatever comes out of DICOM data is
/// escaped.
///
/// Call in this order: a patient, his first study, its first series, its objects; then the next series.
class THtmlPageClass {
public:
    /// What the pages say about the disc.
    struct Disc {
        QSize banner{1024, 141};
        QString institution{};  ///< text or HTML, as the user typed it
        bool hasViewer = false;
        bool isForWindows = false;  ///< the site has added a viewer for Windows
        bool hasManual = false;
        bool hasReadme = false;
    };

    /// `root`: the folder of a project that is extended, whose entries come first; empty for a new project.
    explicit THtmlPageClass(const Disc& disc, const QString& root = {});

    /// `isKnown`: the project that is extended has counted this patient already.
    void AddPatient2Index(const QString& name, const QString& birthDate, bool isKnown = false);
    /// `date`: as people read it, or empty. `study`: the folder's name, as "S00001".
    void AddStudy2Index(const QString& date, const QString& modalities, const QString& study);
    /// `series`: as "SER00001". `preview`: a picture in its folder; empty when it has none.
    void AddSeries2Study(const QString& series, const QString& preview, QSize size);
    void AddModalityToStudy(const QString& modality);
    /// `file`: a picture or report page in the series' folder, named like its object.
    void AddImage2Series(const QString& file, QSize size, bool isReport);
    /// Adds an object, with or without a picture, to the list of all objects. `path`: below the disc's root.
    void AddObject(const QString& path);
    /// Adds a presentation state to the list of all objects. The summary does not count it.
    void AddNonImageObjectToRefObj(const QString& path);

    /// Writes all pages below this folder. Throws Error.
    void Save(const QString& root);

private:
    enum Count { Patients, Studies, Series, Objects };

    void Continue(const QString& root);
    void FinishSeries();
    void FinishStudy();
    QStringList PatientLines() const;
    QStringList IndexHead() const;
    QStringList IndexEnd() const;

    Disc m_disc;
    QStringList m_index;                 ///< lines of INDEX.HTM between head and end
    QStringList m_objects;               ///< lines of OBJECTS.HTM, without the last two
    QMap<QString, QStringList> m_pages;  ///< pages of studies and series, by their place below the root
    std::array<int, 4> m_counts{};

    QString m_patientName, m_birthDate;  ///< escaped for HTML
    QString m_study, m_studyText, m_studyDate;
    QStringList m_modalities;
    qsizetype m_studyLine = -1;  ///< the study's line in m_index; FinishStudy writes it
    QString m_series;
    int m_object = 0;  ///< number of the last object on the series' page
};
