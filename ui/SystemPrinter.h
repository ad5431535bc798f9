#pragma once

#include <QByteArray>
#include <QPageSize>
#include <QString>
#include <QStringList>
#include <functional>

// The printers of the system. They may be slow to answer, or never do, so all this is for worker threads.

struct TPrintRequest {
    QString Printer;                                    // the standard one when empty
    QPageSize Paper;                                    // the printer's own when invalid
    QStringList Options;                                // names and values in turn, as the print system knows them
    std::function<QByteArray(const QPageSize&)> Paint;  // the page for that paper, a PDF document
};

struct TPrintResult {
    QString Printer;  // empty when there is none
    QString Failure;  // why the printer has no page; empty when it has
};

// Returns when the print system has the page or refuses it, and soon when the program ends.
TPrintResult SendToPrinter(const TPrintRequest& request);
