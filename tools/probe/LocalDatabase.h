#pragma once

#include "database/SQLiteAdapter.h"

/// Opens the study database of the installation, as the viewer finds it. Throws when there is none.
void openLocalDatabase(TSQLiteAdapter& database);
