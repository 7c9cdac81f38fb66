#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcxfer.h>

/// Callers name transfer syntaxes by the numbers that tolvane_api.h lists. DCMTK's own numbers change with
/// its version.
E_TransferSyntax SyntaxOfNumber(int number);  ///< EXS_Unknown for a number that names none
int NumberOfSyntax(E_TransferSyntax syntax);
