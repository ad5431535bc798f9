#pragma once

#include "display/TableFrame.h"

class TRange;

// The segments of a channel: a row for each, a column for each of their settings.
TTable SegmentTable(TRange& range);
