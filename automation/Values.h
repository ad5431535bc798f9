#pragma once

#include <QString>
#include <QVariant>
#include <exception>
#include <utility>
#include <variant>
#include <vector>

// Values on their way from a client to a member. Old scripts pass what they have at hand, and so do Python lists: they
// are converted as far as they mean the same.

// A call that does not fit what there is. Clients read the name behind "org.freedesktop.DBus.Error.".
class TWrongCall : public std::exception {
public:
    TWrongCall(QString name, QString text) : Name(std::move(name)), Text(std::move(text)) {}

    QString Name;
    QString Text;

    const char* what() const noexcept override { return "A call that does not fit"; }
};

// As the type of the member says: b, i, d, s, ad. What should be an array of numbers and is none is empty: members that
// look at it refuse it.
using TBusValue = std::variant<std::monostate, bool, int, double, QString, std::vector<double>>;

// A number of any kind serves for a number. An array is one of numbers, or of variants that hold numbers or numeric
// texts; or an array of arrays with a single row or column.
//
// Throws TWrongCall "InvalidArgs".
TBusValue ToMember(const QVariant& value, QStringView type);
