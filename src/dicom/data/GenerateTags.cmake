# Turns the dictionary into names for the compiler, Tag::PatientID and so on: cmake -DINPUT=x.txt -DOUTPUT=x.h -P this
file(READ ${INPUT} text)
string(REGEX REPLACE "([0-9A-F]+),([0-9A-F]+)\t([^\t]+)\t[^\n]*" "inline constexpr TTagArray \\3{0x\\1, 0x\\2};" text "${text}")
file(WRITE ${OUTPUT} "#pragma once\n
#include \"core/Tags.h\"\n
/// Every element of dictionary.txt by its keyword.\nnamespace Tag {\n${text}}  // namespace Tag\n")
