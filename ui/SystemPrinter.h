#pragma once

#include <QByteArray>
#include <QMarginsF>
#include <QPageSize>
#include <QString>
#include <QStringList>
#include <functional>

// The printers of the system. They may be slow to answer, or never do, so all this is for worker threads. Each call
// returns when the print system has answered, after 20 s without a word from it, and soon when the program ends.

struct TPrinterFacts {
    QStringList Names;    // of all printers
    QString Name;         // of the one in question; empty when there is none
    QPageSize Paper;      // its own
    QMarginsF Edges;      // what it cannot reach of that, in millimetres
    bool Silent = false;  // the print system has not answered
};

// Of this printer; of the standard one when the name is empty.
TPrinterFacts AskPrintSystem(const QString& name);

struct TPrintRequest {
    QString Printer;  // the standard one when empty
    QPageSize Paper;  // the printer's own when invalid
    int Copies = 1;
    std::function<QByteArray(const QPageSize&)> Paint;  // the page for that paper, a PDF document
};

struct TPrintResult {
    QString Printer;      // empty when there is none
    QString Failure;      // why the printer has no page; empty when it has
    bool Silent = false;  // the print system has not answered
};

TPrintResult SendToPrinter(const TPrintRequest& request);

// What most people here print on.
QPageSize UsualPaper();
