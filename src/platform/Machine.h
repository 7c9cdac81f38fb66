#pragma once

#include <QString>

/// Facts about the machine, and the memory of this program.
class Machine {
public:
    /// The file of the running program. Needs no application object.
    static QString programFile();

    /// Memory that programs can still get without swapping, in MiB; 0 when the system does not tell.
    static quint64 availableMemoryMB();

    /// Lets the program keep some megabytes that it has freed. For programs that need buffers of the same
    /// size again and again, and would spend much time on asking the system for them.
    static void keepFreedMemory();
    /// Gives freed memory back to the system. Call after work that needed very much.
    static void returnFreeMemory();

    /// Whether a path lies on a disc that is built in: not on a network, nor on a medium that can be taken
    /// out.
    static bool isFixedDrive(const QString& path);
};
