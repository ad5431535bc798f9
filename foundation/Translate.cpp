#include "foundation/Translate.h"

#include <utility>

namespace {

std::function<QString(const QString&)>& Translator() {
    static std::function<QString(const QString&)> translator;
    return translator;
}

}  // namespace

QString TranslateText(const QString& text) {
    return Translator() ? Translator()(text) : text;
}

void SetTranslator(std::function<QString(const QString&)> translator) {
    Translator() = std::move(translator);
}
