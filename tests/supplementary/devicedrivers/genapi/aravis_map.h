#pragma once

#include "supplementary/devicedrivers/genapi/port.h"

#include <QByteArray>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// A camera's features as Aravis reads them. Tests compare the results with those of our `NodeMap` for the
/// same description and the same memory contents. Only tests and benchmarks link Aravis, never the program.
/// Functions return nothing if there was an error.
class AravisMap {
public:
    AravisMap(const QByteArray& description, std::shared_ptr<GenApi::Port> port);
    ~AravisMap();

    std::optional<std::int64_t> integer(const std::string& feature) const;
    std::optional<double> real(const std::string& feature) const;
    std::optional<std::string> text(const std::string& feature) const;
    std::optional<std::vector<std::int64_t>> integerLimits(const std::string& feature) const;
    std::optional<std::vector<double>> realLimits(const std::string& feature) const;
    /// Returns the symbolic names of an enumeration.
    std::optional<std::vector<std::string>> symbolics(const std::string& feature) const;

    bool setInteger(const std::string& feature, std::int64_t value);
    bool setReal(const std::string& feature, double value);
    bool setText(const std::string& feature, const std::string& value);
    bool execute(const std::string& feature);

    /// Returns the result of a formula with the variables X and Y.
    static std::optional<std::int64_t> calculate(const std::string& formula, std::int64_t x, std::int64_t y);
    static std::optional<double> calculate(const std::string& formula, double x, double y);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};
