#pragma once

class TDCMNetClass;

/// What the network client tells the program that it runs in. The browser implements it and hands itself over
/// as TDCMNetClass::History.
class INetworkHistory {
public:
    virtual ~INetworkHistory() = default;
    /// A request has ended: a row in the history of the log window. UI thread.
    virtual void LogDCMNetClassHistory(const TDCMNetClass&) = 0;
};
