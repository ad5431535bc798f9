#include "foundation/Errors.h"

#include <cstdio>

namespace {

TErrorReporter& Reporter() {
    static TErrorReporter reporter;
    return reporter;
}

}  // namespace

TAbortError::TAbortError(int number, QString text) : Number(number), Text(std::move(text)), FWhat(Text.toUtf8()) {}

TFileError::TFileError(QString text) : Text(std::move(text)), FWhat(Text.toUtf8()) {}

void SetErrorReporter(TErrorReporter reporter) {
    Reporter() = std::move(reporter);
}

void ReportError(const QString& text) noexcept {
    try {
        if (const TErrorReporter reporter = Reporter())
            reporter(text);
        else
            std::fprintf(stderr, "%s\n", text.toUtf8().constData());
    } catch (...) {
        std::fprintf(stderr, "A failure could not be reported.\n");
    }
}

void ReportCurrentException() noexcept {
    try {
        throw;
    } catch (const TAbortError&) {
    } catch (const TFileError& error) {
        ReportError(error.Text);
    } catch (const std::exception& error) {
        ReportError(QString::fromUtf8(error.what()));
    } catch (...) {
        ReportError(QStringLiteral("Unknown failure"));
    }
}
