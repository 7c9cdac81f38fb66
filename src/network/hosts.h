#pragma once

class TDCMNetClass;

/// What the network client tells the program that it runs in. The browser implements it and hands itself over
/// as TDCMNetClass::History.
class INetworkHistory {
public:
    virtual ~INetworkHistory() = default;
    /// Adds a request that has ended to the history in the log window. UI thread.
    virtual void LogDCMNetClassHistory(const TDCMNetClass&) = 0;
};
