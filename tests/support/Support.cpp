#include "tests/support/Support.h"

QString TestsFolder() {
    return QStringLiteral(TESTS_FOLDER);
}
