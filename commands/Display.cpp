#include "commands/Display.h"

#include "traces/Channels.h"

void UpdateNow(const TChannels& channels) {
    for (int i = 0; i < channels.ChannelCount(); ++i) channels.ChannelView(i)->UpdateImmediate();
}
