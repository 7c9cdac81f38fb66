# Turns a table of tab-separated columns into lines of C++ initialisers: cmake -DINPUT=x.txt -DOUTPUT=x.inc -P this
# A tag "0008,0005" becomes two numbers, every other column a text.
file(READ ${INPUT} text)
string(REGEX REPLACE "([^\n]+)\n" "{\"\\1\"},\n" text "${text}")
string(REPLACE "\t" "\", \"" text "${text}")
string(REGEX REPLACE "{\"([0-9A-F]+),([0-9A-F]+)\"" "{0x\\1, 0x\\2" text "${text}")
file(WRITE ${OUTPUT} "${text}")
