#include "ui/SystemPrinter.h"

#include <cups/cups.h>

#include <QLocale>
#include <QSizeF>
#include <memory>

#include "foundation/Waits.h"

namespace {

constexpr int ConnectTime = 5000;        // ms
constexpr double LongestSilence = 0.25;  // s; then the end of the program is looked for

class TPrinters {
public:
    explicit TPrinters(http_t* server) : FCount(cupsGetDests2(server, &FFirst)) {}
    ~TPrinters() { cupsFreeDests(FCount, FFirst); }
    TPrinters(const TPrinters&) = delete;
    TPrinters& operator=(const TPrinters&) = delete;

    // "Office", or "Office/Draft": the same with settings of its own.
    cups_dest_t* Find(const QString& name) const {
        const QByteArray printer = name.section(u'/', 0, 0).toLocal8Bit();
        const QByteArray variant = name.section(u'/', 1).toLocal8Bit();
        const auto textOrNull = [](const QByteArray& text) { return text.isEmpty() ? nullptr : text.constData(); };
        cups_dest_t* const found = cupsGetDest(textOrNull(printer), textOrNull(variant), FCount, FFirst);
        return found || !name.isEmpty() || FCount == 0 ? found : FFirst;
    }

private:
    cups_dest_t* FFirst = nullptr;
    int FCount;
};

class TOptions {
public:
    explicit TOptions(const cups_dest_t& printer) {
        for (int i = 0; i < printer.num_options; ++i) Add(printer.options[i].name, printer.options[i].value);
    }
    ~TOptions() { cupsFreeOptions(Count, First); }
    TOptions(const TOptions&) = delete;
    TOptions& operator=(const TOptions&) = delete;

    void Add(const char* name, const char* value) { Count = cupsAddOption(name, value, Count, &First); }

    cups_option_t* First = nullptr;
    int Count = 0;
};

QPageSize OwnPaper(http_t* server, cups_dest_t* printer, cups_dinfo_t* facts) {
    cups_size_t size{};
    if (cupsGetDestMediaDefault(server, printer, facts, CUPS_MEDIA_FLAGS_DEFAULT, &size) && size.width > 0)
        return QPageSize(QSizeF(size.width, size.length) / 100, QPageSize::Millimeter);
    const bool letter = QLocale::system().measurementSystem() == QLocale::ImperialUSSystem;
    return QPageSize(letter ? QPageSize::Letter : QPageSize::A4);
}

}  // namespace

TPrintResult SendToPrinter(const TPrintRequest& request) {
    const auto failure = [](const QString& printer) {
        return TPrintResult{printer, QString::fromLocal8Bit(cupsLastErrorString())};
    };
    cupsSetServer(nullptr);  // the one that is set up now, not when this thread printed last
    // The library would ask for it on the terminal.
    cupsSetPasswordCB2([](auto...) -> const char* { return nullptr; }, nullptr);
    const std::unique_ptr<http_t, decltype(&httpClose)> server(
        httpConnect2(cupsServer(), ippPort(), nullptr, AF_UNSPEC, cupsEncryption(), 1, ConnectTime, nullptr),
        &httpClose);
    http_t* const link = server.get();
    if (!link) return failure(request.Printer);
    httpSetTimeout(
        link, LongestSilence, [](http_t*, void*) -> int { return !ProgramFinalizing; }, nullptr);

    const TPrinters printers(link);
    cups_dest_t* const printer = printers.Find(request.Printer);
    if (!printer) return failure(request.Printer);
    const QString name = QString::fromLocal8Bit(printer->name);
    const std::unique_ptr<cups_dinfo_t, decltype(&cupsFreeDestInfo)> known(cupsCopyDestInfo(link, printer),
                                                                           &cupsFreeDestInfo);
    cups_dinfo_t* const facts = known.get();
    if (!facts) return failure(name);

    TOptions options(*printer);
    if (request.Paper.isValid()) options.Add("media", request.Paper.key().toLatin1().constData());
    for (qsizetype i = 0; i + 1 < request.Options.size(); i += 2)
        options.Add(request.Options[i].toLocal8Bit().constData(), request.Options[i + 1].toLocal8Bit().constData());
    const QByteArray page = request.Paint(request.Paper.isValid() ? request.Paper : OwnPaper(link, printer, facts));

    int job = 0;
    cupsCreateDestJob(link, printer, facts, &job, "PELDO", options.Count, options.First);
    if (job > 0 &&
        cupsStartDestDocument(link, printer, facts, job, "PELDO", CUPS_FORMAT_PDF, 0, nullptr, 1) ==
            HTTP_STATUS_CONTINUE &&
        cupsWriteRequestData(link, page.constData(), static_cast<size_t>(page.size())) == HTTP_STATUS_CONTINUE &&
        cupsFinishDestDocument(link, printer, facts) < IPP_STATUS_REDIRECTION_OTHER_SITE)
        return {name, {}};
    const TPrintResult refused = failure(name);
    if (job > 0) cupsCancelDestJob(link, printer, job);
    return refused;
}
