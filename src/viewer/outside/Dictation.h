#pragma once

#include "companions/DictationLink.h"
#include "viewer/ViewerParts.h"

class TdcmHdrObj;

/// Opens a dictation for the study of the active view, in a dictation program of another house.
class Dictation : public QObject {
    Q_OBJECT
public:
    explicit Dictation(const ViewerParts& parts);

private:
    /// The header of the picture on the screen; null while another study's picture is still to come.
    std::shared_ptr<const TdcmHdrObj> HeaderOf(const QString& study) const;
    void Dictate();
    void TellProblem(const TDictateAnswer& answer);

    const ViewerParts m_parts;
    DictationLink m_link;
};
