#pragma once

#include <QTimer>
#include <functional>
#include <vector>

#include "foundation/Slot.h"

struct TMainModule;

// How the keys follow the model. Each menu fills in what brings its keys up to date.
class TKeyRefresh {
public:
    explicit TKeyRefresh(TMainModule& main);

    // A burst of changes costs one refresh, 50 ms after the last of them. Nothing happens while the main window is
    // hidden; showing it asks for all three.
    void RequestScannerRefresh() { Request(DelayScannerChange); }  // trigger, reference, RF output
    void RequestRangeRefresh() { Request(DelayRangeChange); }      // stimulus of the active channel
    void RequestViewRefresh() { Request(DelayViewChange); }        // its traces, markers, tests, and its window

    // The parts of a refresh run in the order of their steps.
    void AddScannerSection(int step, std::function<void()> update) { Add(FScannerSections, step, std::move(update)); }
    void AddRangeSection(int step, std::function<void()> update) { Add(FRangeSections, step, std::move(update)); }
    void AddViewSection(int step, std::function<void()> update) { Add(FViewSections, step, std::move(update)); }

    // What is brought up to date at once. The menus fill these; who changes something calls them.
    TSlot<> UpdateCalKitKeys;
    TSlot<> UpdateCalStandardKeys;
    TSlot<> UpdateDisplayKeys;
    TSlot<> UpdateGpibKeys;
    TSlot<> UpdateSystemKeys;
    TSlot<> OnSynthZM4800Change;  // the reference correction
    void UpdateAllKeys();

private:
    struct TSection {
        int Step;
        std::function<void()> Update;
    };
    using TSections = std::vector<TSection>;

    static void Add(TSections& sections, int step, std::function<void()> update);
    void Request(QTimer& timer);
    void Prepare(QTimer& timer, const TSections& sections);

    TMainModule& FMain;
    TSections FScannerSections;
    TSections FRangeSections;
    TSections FViewSections;
    QTimer DelayScannerChange;
    QTimer DelayRangeChange;
    QTimer DelayViewChange;
};
