#pragma once

#include <QStringList>

class ImageBox;

/// Studies that are on their way to the server once more. Meanwhile their files lie in the folder ".resend"
/// of the image box, so that the server stores them as new ones.
namespace ResentFiles {

/// Name of the InstanceLock that a program holds while it sends studies again.
inline const char* const lockName = "Regeneration";

/// Moves a study's folder aside and returns its new place; empty when that fails. Call within the transaction
/// that deletes the rows.
QString take(const ImageBox& box, const QString& study);

/// Erases the files that the server has stored again and that can be read there, and moves all others back to
/// their places. Any thread. False when something could not be moved and waits for the next start.
bool settle(const ImageBox& box, const QString& study);

/// The studies whose files lie aside.
QStringList studiesIn(const ImageBox& box);

}  // namespace ResentFiles
