/*
 * Walks through the feature tree and calls the getters, setters and commands of each node,
 * according to the interfaces that it has. Errors of GenApi don't stop the walk but are collected
 * as texts, so a caller can compare them with the errors that it expects.
 */
#pragma once

#include "supplementary/devicedrivers/genapi/node_map.h"

#include <functional>
#include <set>

/// Uses everything that the features in the tree and those in `names` provide. Returns the texts of all
/// errors.
inline std::set<std::string> useEverything(const GenApi::NodeMap& map,
                                           const std::vector<std::string>& names = {}) {
    using namespace GenApi;
    std::set<std::string> sentences;
    // Each group of calls has its own attempt, because an error skips the rest of its group. Other
    // types of exceptions get through to the caller.
    const auto attempt = [&](const auto& use) {
        try {
            use();
        } catch (const GenICam_3_1::GenericException& problem) {
            sentences.insert(problem.what());
        }
    };
    // A `std::function`, because a lambda with a deduced type can't call itself by its name.
    const std::function<void(INode*)> use = [&](INode* node) {
        if (!node)
            return;
        node->GetDisplayName() + node->GetToolTip() + node->GetDescription();
        attempt([&] { node->GetAccessMode(); });
        // The smart pointer is null if the node doesn't have this interface, so each block runs
        // only for suitable nodes.
        if (const CIntegerPtr integer = node) {
            attempt([&] { integer->GetUnit(), integer->GetRepresentation(); });
            attempt([&] { integer->GetMin(), integer->GetMax(), integer->GetInc(); });
            attempt([&] { integer->SetValue(integer->GetValue()); });
            // The second argument turns off the verification of the value.
            attempt([&] { integer->SetValue(1, false); });
        }
        if (const CFloatPtr real = node) {
            attempt([&] { real->GetUnit(), real->GetDisplayPrecision(); });
            attempt([&] { real->GetMin(), real->GetMax(); });
            attempt([&] { real->SetValue(real->GetValue()); });
            attempt([&] { real->SetValue(1.5, false); });
        }
        if (const CStringPtr text = node)
            attempt([&] { text->SetValue(text->ToString()); });
        if (const CBooleanPtr boolean = node)
            attempt([&] { boolean->SetValue(!boolean->GetValue()); });
        if (const CCommandPtr command = node)
            attempt([&] { command->Execute(), command->IsDone(); });
        if (const CEnumerationPtr enumeration = node) {
            attempt([&] { enumeration->SetIntValue(enumeration->GetIntValue()); });
            attempt([&] { enumeration->GetSymbolics(); });
            attempt([&] { enumeration->GetEntryByName("Off"), enumeration->GetEntry(1); });
        }
        if (const CRegisterPtr bytes = node)
            attempt([&] {
                // At an odd address the buffer is one byte longer than the register.
                std::vector<char> content(bytes->GetAddress() % 2 + bytes->GetLength());
                bytes->Get(content.data(), bytes->GetLength());
            });
        node->InvalidateNode();
        // Visited nodes aren't remembered: a node with two parents is used twice, and a cycle
        // would never end.
        for (INode* child : node->GetChildren())
            use(child);
    };
    use(map.GetNode("Root"));
    // Names that the map doesn't know give null, which `use` ignores.
    for (const std::string& name : names)
        use(map.GetNode(name));
    return sentences;
}
