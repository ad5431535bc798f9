#include "controls/QuotedText.h"

std::optional<QString> TakeQuoted(QStringView& rest) {
    if (!rest.startsWith(u'"')) return {};
    QString text;
    for (qsizetype i = 1; i < rest.size(); ++i) {
        QChar c = rest[i];
        if (c == u'"') {
            rest = rest.mid(i + 1);
            return text;
        }
        if (c == u'\\' && i + 1 < rest.size()) {
            c = rest[++i];
            if (c == u'n') c = u'\n';
            if (c == u't') c = u'\t';
        }
        text += c;
    }
    return {};
}
