#pragma once

#include <QString>
#include <functional>

// The way to the translation for everything that prints texts for people but knows no user interface.

// `text` in the language of the user interface; itself when there is no translation.
QString TranslateText(const QString& text);

// Filled by the language module, which empties it before it goes.
void SetTranslator(std::function<QString(const QString& text)> translator);
