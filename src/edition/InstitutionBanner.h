#pragma once

class QBoxLayout;
class QString;
class QWidget;

/// Puts the picture of the institution that made the disc above everything else in the window. The colour of
/// its right edge fills the rest of the width; in a low window the picture is scaled down. When `file` cannot
/// be read, the suite's own picture is shown.
QWidget* LoadInstitutionBanner(QBoxLayout& window, const QString& file);
