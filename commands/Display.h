#pragma once

class TChannels;

// Repaints the channels of the layout, at once.
void UpdateNow(const TChannels& channels);
