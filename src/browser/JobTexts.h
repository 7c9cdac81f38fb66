#pragma once

#include <QString>

class TDCMNetThrdClass;

/// What people read about a network job, in the job list and in messages.

/// "Lindqvist, Maren", or "Lindqvist, Maren (+2)" when there are others. Empty for files that the database
/// does not know.
QString JobPatients(const TDCMNetThrdClass& job);
/// The other side by its name: where images come from, or where they go.
QString JobNode(const TDCMNetThrdClass& job);
/// "47 of 97"; empty while nobody knows how many there are.
QString ImagesText(int answered, int expected);
/// What failed, and where and why; a few of many.
QString FailuresOf(const TDCMNetThrdClass& job);
/// Why the first thing failed, without the node.
QString FirstReasonOf(const TDCMNetThrdClass& job);
