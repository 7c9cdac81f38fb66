#pragma once

class ActiveView;
class CommandTable;
class CreatedObjects;
class HangingProtocols;
class ImageSteps;
class ReadersWork;
class IRisNotifier;
class IStudyBrowser;
class SeriesPlacement;
class SeriesThumbnails;
class StudyDisplay;
class StudyModel;
class TNyForm;
class TNyToolPanel;
class ToolSet;
class TSidePanel;
class ViewCommands;
class ViewPool;
struct ReadingData;

/// The browser and the information system; null in tests and tools.
struct ViewerHosts {
    IStudyBrowser* browser = nullptr;
    IRisNotifier* ris = nullptr;
};

/// What the window hands to its features: the parts that they work with. All of them are owned by the window
/// and outlive the features, which know neither the window's class nor each other. To change tool, image or
/// layout, call these parts; commands by name are for keys, menus and calls from outside.
struct ViewerParts {
    TNyForm& window;  ///< owner of dialogs and messages
    CommandTable& commands;
    ReadingData& data;
    StudyModel& studies;
    ReadersWork& work;
    ViewPool& views;
    ActiveView& active;
    SeriesPlacement& placement;
    SeriesThumbnails& thumbnails;
    CreatedObjects& created;
    TNyToolPanel& toolPanel;
    TSidePanel& sideBar;
    const ViewerHosts& hosts;
    ToolSet& tools;
    ImageSteps& steps;
    ViewCommands& viewCommands;
    HangingProtocols& hanging;
    StudyDisplay& display;
};
