#pragma once

#include "database/StudyInfo.h"

/// "Lindqvist, Maren, 03/11/1968": the date tells patients of the same name apart.
QString NameAndBirthDate(const TStudyInfo& study);

/// The modalities of a study as "CT\SR", without "PR" for the presentation states that readers have stored.
QString ImageModalities(const TStudyInfo& study);

/// "Lindqvist, Maren, 03/11/1968: MR (Lumbar spine) from 14/05/2025": what tabs, menus and printed pages say
/// of a study. `withTime` adds the time to the date.
QString GetStudyTabCaption(const TStudyInfo& study, bool withTime = false);
