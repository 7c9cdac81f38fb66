#pragma once

/// Ends every TCP connection of this process, those that are still being opened too: threads that wait for a
/// peer wake, and their calls fail. For a process on its way out; listening sockets stay. A thread may be
/// just about to connect, so repeat it until all of them have ended.
void EndTcpConnections();
