#pragma once

#include "companions/DictationLink.h"
#include "viewer/ViewerParts.h"

class TdcmHdrObj;

/// Opens a dictation for the study that is being read, in a dictation program of another maker.
class Dictation : public QObject {
    Q_OBJECT
public:
    explicit Dictation(const ViewerParts& parts);

private:
    /// The header of one of the study's images; null when none has arrived.
    std::shared_ptr<const TdcmHdrObj> HeaderOf(const QString& study) const;
    void Dictate();
    void TellProblem(const TDictateAnswer& answer);

    const ViewerParts m_parts;
    DictationLink m_link;
};
