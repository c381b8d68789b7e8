#pragma once

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map/number.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace GenApi {

/// Thrown if a formula has no valid result, for example because it divides by zero.
class NoResult : public GenICam_3_1::LogicalErrorException {
    using LogicalErrorException::LogicalErrorException;
};

/// A formula in a camera's description, such as "(X & 0xFF) * 2 ** Y". The constructor and `evaluate` throw
/// `LogicalErrorException` if the formula is invalid.
class Formula {
public:
    enum Arithmetic { Whole, Real };
    /// Returns the value of the variable called `name`, or nothing if there is no such variable.
    using Names = std::function<std::optional<Number>(const std::string& name)>;

    explicit Formula(std::string_view text);

    /// Calculates the result. Calls `names` only for variables that the result depends on, and only once for
    /// each of them.
    Number evaluate(Arithmetic arithmetic, const Names& names) const;
    /// Returns the number of calculation steps.
    std::size_t size() const { return m_steps.size(); }

private:
    friend class FormulaParser;
    using Unary = Number (*)(Number);
    using Binary = Number (*)(Number, Number);

    /// A calculation step, which takes its operands from a stack and pushes its result onto it.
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
