#pragma once

#include <QString>

class TDCMNetThrdClass;

/// Texts about network jobs for the job list and for messages.

/// The patients of a job: "Lindqvist, Maren", or "Lindqvist, Maren (+2)" when there are others. Empty for
/// files that the database does not know.
QString JobPatients(const TDCMNetThrdClass& job);
/// The name of the node from which images come, or to which they are sent.
QString JobNode(const TDCMNetThrdClass& job);
/// The progress as "47 of 97"; empty while nobody knows how many images there are.
QString ImagesText(int answered, int expected);
/// What failed, where and why. Of many failures only the first ones.
QString FailuresOf(const TDCMNetThrdClass& job);
/// The reason of the first failure, without the name of the node.
QString FirstReasonOf(const TDCMNetThrdClass& job);
