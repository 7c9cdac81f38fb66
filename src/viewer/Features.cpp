/*
 * Builds the feature objects of the window from one table of functions. Each entry creates one
 * class and returns it as a QObject, so MakeFeatures needs no knowledge of the concrete types. The
 * caller owns the result.
 */
#include "viewer/Features.h"

#include "viewer/ImageSelection.h"
#include "viewer/Printing.h"
#include "viewer/PriorStudies.h"
#include "viewer/SeriesListPopup.h"
#include "viewer/StudyCommands.h"
#include "viewer/display/ImageOrder.h"
#include "viewer/display/PictureCommands.h"
#include "viewer/hanging/HangingEditor.h"
#include "viewer/output/HeaderViewer.h"
#include "viewer/output/ImageExport.h"
#include "viewer/output/ReportWriting.h"
#include "viewer/output/SecondaryCapture.h"
#include "viewer/output/StateStore.h"
#include "viewer/outside/Dictation.h"
#include "viewer/outside/ExternalTools.h"
#include "viewer/outside/OutsidePrograms.h"
#include "viewer/outside/PostProcessing.h"
#include "viewer/phases/MultiPhase.h"
#include "viewer/reading/FirstImages.h"
#include "viewer/reading/LightBox.h"
#include "viewer/reading/Reading.h"

namespace {

// All instantiations have the same signature, which lets them share one array of function
// pointers. A class fits in the table only if it derives from QObject and can be constructed from
// ViewerParts.
template <class Feature>
std::unique_ptr<QObject> make(const ViewerParts& parts) {
    return std::make_unique<Feature>(parts);
}

// Add a line here for a new feature. MenuOrder.cpp gives its commands their places in menus and tool panel.
// clang-format off
constexpr std::unique_ptr<QObject> (*features[])(const ViewerParts&) = {
    make<Dictation>,
    make<ExternalTools>,
    make<FirstImages>,
    make<HangingEditor>,
    make<HeaderViewer>,
    make<ImageExport>,
    make<ImageOrder>,
    make<ImageSelection>,
    make<LightBox>,
    make<MultiPhase>,
    make<OutsidePrograms>,
    make<PictureCommands>,
    make<PostProcessing>,
    make<PriorStudies>,
    make<Printing>,
    make<Reading>,
    make<ReportWriting>,
    make<SecondaryCapture>,
    make<SeriesListPopup>,
    make<StateStore>,
    make<StudyCommands>,
};
// clang-format on

}  // namespace

std::vector<std::unique_ptr<QObject>> MakeFeatures(const ViewerParts& parts) {
    std::vector<std::unique_ptr<QObject>> made;
    // The features are constructed in the order of the table, and all get the same `parts`. What
    // their constructors do, such as adding commands, therefore happens in that order too.
    for (const auto feature : features) made.push_back(feature(parts));
    return made;
}
