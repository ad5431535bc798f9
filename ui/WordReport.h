#pragma once

#include <QByteArray>
#include <QImage>
#include <QString>

// What a report tells beside its picture.
struct TReportFacts {
    QString Model;
    QString SerialNum;
};

// A word-processor document (.docx) made of the template (.dotx): "<Model>" and "<SerialNum>" in its text become the
// facts, the first "<Image>" the picture, which stands at the end when there is none. Without a template the picture is
// all. Throws TFileError when the template is none.
QByteArray FillReport(const QByteArray& reportTemplate, const TReportFacts& facts, const QImage& picture);
