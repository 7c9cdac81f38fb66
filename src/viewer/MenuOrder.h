#pragma once

class CommandTable;

/// Puts the commands and menus of the main menus in the order that the reader knows, once all features have
/// added theirs. The lists also name what later features bring: an entry that the window does not have takes
/// no place.
void ArrangeMenus(const CommandTable& commands);
