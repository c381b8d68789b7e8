#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map/number.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace GenApi {

/// A division by zero, or another number that doesn't exist.
class NoResult : public GenICam_3_1::LogicalErrorException {
    using LogicalErrorException::LogicalErrorException;
};

/// The arithmetic of a camera's description, such as "(X & 0xFF) * 2 ** Y". Constructor and
/// `evaluate` raise `LogicalErrorException`.
class Formula {
public:
    enum Arithmetic { Whole, Real };
    /// Nothing: there is no such name.
    using Names = std::function<std::optional<Number>(const std::string& name)>;

    explicit Formula(std::string_view text);

    /// Asks for names only where the result depends on them, and for each but once.
    Number evaluate(Arithmetic arithmetic, const Names& names) const;
    /// How much there is to calculate.
    std::size_t size() const { return m_steps.size(); }

private:
    friend class FormulaParser;
    using Unary = Number (*)(Number);
    using Binary = Number (*)(Number, Number);

    /// Works on a stack of numbers.
    struct Step {
        enum Kind { Push, PushName, Apply, Combine, Jump, JumpIfZero } kind;
        union {
            Number number;
            std::size_t index; ///< of a name, or of the step to go to
            Unary unary;
            Binary binary;
        };
    };

    std::vector<Step> m_steps;
    std::vector<std::string> m_names;
};

} // namespace GenApi
