#include "viewer/output/HeaderViewer.h"

#include "imageview/View.h"
#include "printing/DcmHeaderDumpForm.h"
#include "ui/CommandTable.h"
#include "ui/NyForm.h"
#include "viewer/ActiveView.h"

HeaderViewer::HeaderViewer(const ViewerParts& parts) : m_parts(parts) {
    parts.commands.Add({.names = {"DICOMHeaderDump1"},
                        .caption = "DICOM header",
                        .icon = "tag",
                        .run =
                            [this] {
                                TDcmHeaderDumpForm form(&m_parts.window);
                                form.ShowFile(m_parts.active.View()->Filename());
                                form.ShowModal();
                                m_parts.active.View()->update();
                            },
                        .enabled = [this] { return m_parts.active.View()->HasImage(); }});
}
