#pragma once

#include <QObject>
#include <memory>

#include "viewer/ViewerParts.h"

class TPrintPreviewForm;
struct PrintMaterial;

/// The command that prints: hands what is on the screen over to the print preview.
class Printing : public QObject {
    Q_OBJECT
public:
    explicit Printing(const ViewerParts& parts);
    ~Printing() override;

private:
    void Druckvorschau1Click();
    void ShowPreview();
    PrintMaterial Material() const;

    const ViewerParts m_parts;
    std::unique_ptr<TPrintPreviewForm> m_form;  ///< made at the first use
};
