#include "sweep/ScanList.h"

#include <algorithm>

#include "instrument/Instrument.h"
#include "sweep/FamilyDriver.h"
#include "sweep/Reduction.h"
#include "sweep/ScannerModule.h"

TRange* TScanner::RangeOfItem(int item) const noexcept {
    return item >= 0 && item < static_cast<int>(FScanItems.size()) ? FScanItems[static_cast<size_t>(item)].Range
                                                                   : nullptr;
}

void TScanner::RebuildScanList() {
    FModule.Wait.Cancel();

    // Answers may be under way: they go on belonging to their channel, and to none when it is no longer listed.
    const TRange* const measured = RangeOfItem(FCurrentItem);
    FCurrentItem = FItemPending ? -1 : 0;
    std::vector<TScanItem> items;
    FPowerMeterInUse = false;
    for (TFObject* const object : Items()) {
        TRange* const range = static_cast<TRange*>(object);
        FPowerMeterInUse |= range->PowerMeasurement();
        if (!range->Active()) continue;
        // What the item already has is kept: its memory, and what belongs to the points.
        const auto old = std::ranges::find(FScanItems, range, &TScanItem::Range);
        if (range == measured) FCurrentItem = static_cast<int>(items.size());
        items.push_back(old != FScanItems.end() ? std::move(*old) : TScanItem{range, {}});
        items.back().FrameRevision = 0;
    }
    FScanItems = std::move(items);

    if (FPowerMeterInUse)
        StartTask(OpenPowerMeter());
    else
        Services->ClosePowerMeter();
    MarkSweepTimeReset();
}

QCoro::Task<> TScanner::OpenPowerMeter() {
    struct TOpening {
        int& Count;
        explicit TOpening(int& count) noexcept : Count(count) { ++Count; }
        ~TOpening() { --Count; }
    } opening(FPowerMeterOpening);
    co_await Services->OpenPowerMeter();
}

void TScanner::EnsureScanList() {
    for (TScanItem& item : FScanItems)
        if (item.Range) EnsureItem(item);
}

void TScanner::EnsureItem(TScanItem& item) {
    TRange& range = *item.Range;
    const TFamilyDriver& driver = FModule.Driver();
    const uint64_t planner = FModule.Instrument.Planner().Revision();
    if (item.PointsRevision != range.PointsRevision()) {
        UpdatePointCorrections(FModule, range);
        item.PointsRevision = range.PointsRevision();
        item.FrameRevision = 0;
    }
    // A channel that measures power has the frames of a single point, which changes.
    if (item.FrameRevision == range.FrameRevision() && item.PlannerRevision == planner && !range.PowerMeasurement())
        return;
    item.Commands.clear();
    driver.AppendFrames(range, item.Commands);
    item.FrameRevision = range.FrameRevision();
    item.PlannerRevision = planner;
}

void TScanner::RebuildAll() {
    LockRanges();
    // A range that is rebuilt tells its channel, which may take ranges away.
    const std::vector<TFObject*> all(Items().begin(), Items().end());
    for (TFObject* const object : all)
        if (std::ranges::find(Items(), object) != Items().end()) static_cast<TRange*>(object)->RebuildPoints();
    UnlockRanges();
    RebuildScanList();
}

void TScanner::RestartAveraging() {
    for (int i = 0; i < Count(); ++i) ItemAs<TRange>(i)->SetAverageCounter(0);
}

void TScanner::LockRanges() {
    // A second lock leaves alone what the holder of the first one measures meanwhile.
    if (FLockCount++ > 0) return;
    for (TFObject* const object : Items()) {
        TRange* const range = static_cast<TRange*>(object);
        if (range->Active()) FLockedRanges.push_back(range);
        range->SetActive(false);
        range->CurrentPoint = 0;
    }
}

void TScanner::UnlockRanges() {
    if (FLockCount == 0 || --FLockCount > 0) return;
    for (TRange* const range : std::exchange(FLockedRanges, {})) range->SetActive(true);
}

void TScanner::Remove(TFObject* item) noexcept {
    TFContainer::Remove(item);
    // A channel that is being measured keeps its place in the list until the instrument is through with it.
    for (TScanItem& scanItem : FScanItems)
        if (scanItem.Range == item) scanItem.Range = nullptr;
    std::erase(FLockedRanges, item);
}
