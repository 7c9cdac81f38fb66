#pragma once

class QBoxLayout;
class QString;
class QWidget;

/// Puts the picture of the institution that made the disc above all else in the window. The colour of its
/// right edge fills the rest of the width; in a low window the picture is scaled down. Without a readable
/// file it is the suite's own.
QWidget* LoadInstitutionBanner(QBoxLayout& window, const QString& file);
