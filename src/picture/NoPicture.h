#pragma once

#include <QString>

struct LoadedImage;

/// Why an object shows no picture, for people and in their language; empty when it has one.
QString WhyNoPicture(const LoadedImage& image);
