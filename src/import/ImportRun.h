#pragma once

#include <QObject>
#include <memory>

#include "core/Tags.h"
#include "database/NewObjects.h"
#include "picture/pixels/WindowChoice.h"

class TDCMNetClass;

using Elements = QList<std::pair<TTagArray, QString>>;

/// What a staged file gets when it joins a study. Values have DICOM's form, but are not encoded yet.
struct FinalObject {
    QString staged;
    QString target;           ///< where the finished object is written, on its way to a server
    QString characterSet;     ///< Unicode is used instead when this set lacks a character
    Elements elements = {};   ///< for all objects
    Elements ofPicture = {};  ///< for pictures, not for documents
    /// The window that the user has set. It changes the pixels of a colour picture, since other viewers show
    /// colours as they are stored.
    std::optional<GreyWindow> window = {};
    Elements otherPatientId = {};  ///< an item for Other Patient IDs Sequence
};

/// Writes the finished object to its `target`. Throws Error. Any thread.
void WriteFinalObject(const FinalObject& object);

/// Stores finished objects one after the other, in a worker: in the local database, or through the storage
/// server. What fails keeps its staged file, and the run goes on.
class ImportRun : public QObject {
    Q_OBJECT
public:
    ImportRun(QList<FinalObject> objects, bool throughServer, QObject* parent = nullptr);
    ~ImportRun() override;

    void Start() { Next(); }
    void Cancel() { m_isCancelled = true; }  ///< ends the run after the present object

signals:
    /// The object with this number, counted from 0, was stored, or was not because of `problem`. `stored`:
    /// its file in the image box; empty when the server took the object.
    void ObjectEnded(int number, const QString& stored, const QString& problem);
    void Ended();

private:
    void Next();
    void End(const QString& stored, const QString& problem);

    QList<FinalObject> m_objects;
    int m_number = 0;
    bool m_isCancelled = false;
    std::shared_ptr<TDCMNetClass> m_server;  ///< null: objects go straight into the database
    PlacingOptions m_options;
};
