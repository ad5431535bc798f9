#pragma once

class QWidget;

// An editor may close while somebody still types for it. Those keys must not reach whatever has the focus now, perhaps
// a soft key that would run. Both end with a pause of a second or a press of the pointer.
void IgnoreTyping();      // all keys up to the Return or Escape that ends the entry
void IgnoreRestOfUnit();  // and one Return: many type "2.5 GHz" and end it though the "G" is enough

// Many double-click what they want to edit. The second click then meets what the first one has opened, and is not meant
// for it. To be called when the editor is complete.
void IgnoreSecondClick(QWidget& editor);
