#pragma once

#include "database/StudyInfo.h"

/// "Lindqvist, Maren, 03/11/1968": there are others of the same name.
QString NameAndBirthDate(const TStudyInfo& study);

/// "CT\SR", without what readers have stored, which is no kind of image.
QString ImageModalities(const TStudyInfo& study);

/// "Lindqvist, Maren, 03/11/1968: MR (Lumbar spine) from 14/05/2025": what tabs, menus and printed pages say
/// of a study.
QString GetStudyTabCaption(const TStudyInfo& study);
