#pragma once

#include <QByteArray>
#include <QImage>
#include <QPageLayout>
#include <QWheelEvent>
#include <QWidget>
#include <functional>
#include <memory>

#include "pdf/PdfFile.h"

class QComboBox;
class QLabel;
class QListWidget;
class QToolButton;
class PdfPageArea;

/// Where a page is printed, in pixels of the whole sheet. It keeps its own size, so that a ruler on the paper
/// is right (an ECG has 25 mm for each second). It is centred, or moved when something drawn would be in the
/// edge that the printer cannot reach; it is made smaller only when that does not help.
QRectF PlaceOnSheet(const QImage& picture, const QSizeF& inches, QPageLayout layout, int dpi);

/// A PDF document with its tool bar, inside a view or a window. Pages are rendered by a worker.
class TPDFiumViewer : public QWidget {
    Q_OBJECT
public:
    explicit TPDFiumViewer(QWidget* parent = nullptr);
    ~TPDFiumViewer() override;

    /// Shows a document. `name` is proposed when it is saved. False, and an empty page with a note, when the
    /// content is no document.
    bool LoadDocument(const QByteArray& content, const QString& name);

    int PageCount() const;
    int CurrentPage() const { return m_page; }  ///< counted from 0

public slots:
    void GotoPage(int index);  ///< `index` is kept within the document
    void SetZoomPercentage(int percent);
    void SpeedButtonSaveAsClick();
    void SpeedButtonPrintClick();
    void SpeedButtonFitToWidthClick();
    void SpeedButtonFitToPageClick();
    void SpeedButtonShowInfoClick();
    /// Copies the marked text, else the page as a picture.
    void CopyToClipboard();

signals:
    /// The wheel was turned at the beginning or the end of the document.
    void WheelBeyondEnd(QWheelEvent* event);

private:
    enum class Fit { None, Width, Page };

    QToolButton* addButton(QWidget* bar, const QString& name, const QString& icon, const QString& hint);
    void buildToolBar(QWidget* bar);
    void turnPage(int quarters);
    void applyFit();
    void takeTypedZoom();
    void render();
    void drawPart();
    void copyPage();
    std::function<QImage()> drawing(double dpi, const QRect& part) const;
    void updateCounter();
    void fillAttachments();
    void saveAttachment(int index);
    QSizeF pageSize() const;  ///< size of the turned page in points
    void resizeEvent(QResizeEvent* event) override;

    /// The same document, opened twice since each is for one thread at a time. Workers use m_drawn.
    std::shared_ptr<const PdfFile> m_document, m_drawn;
    QByteArray m_content;
    QString m_name;
    int m_page = 0, m_zoom = 100, m_quarters = 0;
    Fit m_fit = Fit::Page;
    quint64 m_generation = 0;

    PdfPageArea* m_area;
    QLabel* SpeedButtonPageNumber;
    QComboBox* ComboBoxZoom;
    QListWidget* ListViewAttachments;
};
