#pragma once

#include "supplementary/devicedrivers/genapi/node_map/formula.h"
#include "supplementary/devicedrivers/genapi/node_map/node.h"

#include <map>

namespace GenApi {

/// A value calculated from other nodes.
class FormulaNode : public Node {
public:
    using Node::Node;

    Number value() const override { return evaluate(Element::Formula); }

protected:
    EAccessMode sourceAccess(Locks locks) const override;
    /// `name` has a value of its own in this formula.
    Number evaluate(Element formula, const std::string& name = {}, Number value = 0.) const;

private:
    Number evaluate(const Property& formula, const std::string& name, Number value) const;
    std::optional<Number> valueOf(const std::string& name) const;

    mutable std::map<const Property*, Formula> m_formulas; ///< made when first needed
};

/// Another node's value in other terms, to be read and written.
class ConverterNode : public FormulaNode {
public:
    using FormulaNode::FormulaNode;

    Number value() const override;
    void assign(Number value) override;
    Number minimum() const override { return std::min(fromLimit(false), fromLimit(true)); }
    Number maximum() const override { return std::max(fromLimit(false), fromLimit(true)); }

protected:
    EAccessMode sourceAccess(Locks locks) const override;

private:
    NodeFamily::Visit sourceNode() const { return node(textOf(Element::pValue)); }
    /// What the other node's smallest or largest value becomes.
    Number fromLimit(bool isMaximum) const;
};

} // namespace GenApi
