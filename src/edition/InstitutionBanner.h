#pragma once

class QBoxLayout;
class QString;
class QWidget;

/// The picture of the institution that made the disc, above all else in the window. Its right edge goes on to
/// that of the window; in a low window it is scaled down. Without a readable file it is the suite's own.
QWidget* LoadInstitutionBanner(QBoxLayout& window, const QString& file);
