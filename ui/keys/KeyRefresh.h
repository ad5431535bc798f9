#pragma once

#include <QTimer>
#include <functional>
#include <vector>

#include "foundation/Event.h"

struct TMainModule;

// How the keys follow the model. Each menu fills in what brings its keys up to date.
class TKeyRefresh {
public:
    explicit TKeyRefresh(TMainModule& main);

    // A burst of changes costs one refresh, 50 ms after the first of them. Nothing happens while the main window is
    // hidden; showing it refreshes all. Changes of the model ask by themselves.
    void RequestScannerRefresh() { Request(DelayScannerChange); }  // trigger, reference, RF output
    void RequestRangeRefresh() { Request(DelayRangeChange); }      // stimulus of the active channel
    void RequestViewRefresh() { Request(DelayViewChange); }        // its traces, markers, tests, and its window

    // The parts of a refresh run in the order in which they were added.
    void AddScannerSection(std::function<void()> update) { FScannerSections.push_back(std::move(update)); }
    void AddRangeSection(std::function<void()> update) { FRangeSections.push_back(std::move(update)); }
    void AddViewSection(std::function<void()> update) { FViewSections.push_back(std::move(update)); }

    // For what changes seldom: `update` runs at once whenever one of these events fires.
    template <class... E>
    void Follow(std::function<void()> update, const E&... events) {
        ((FListeners += events.Listen([update](auto...) { update(); })), ...);
        FFollowers.push_back(std::move(update));
    }

    void UpdateAllKeys();

private:
    using TSections = std::vector<std::function<void()>>;

    void Request(QTimer& timer);
    void Prepare(QTimer& timer, const TSections& sections);
    void Listen();

    TMainModule& FMain;
    TSections FScannerSections;
    TSections FRangeSections;
    TSections FViewSections;
    TSections FFollowers;
    QTimer DelayScannerChange;
    QTimer DelayRangeChange;
    QTimer DelayViewChange;
    TListeners FListeners;
};
