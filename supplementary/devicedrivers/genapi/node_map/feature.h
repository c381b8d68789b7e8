/*
 * Each template joins a node class, passed as `Source`, to one public interface and hands the
 * interface's calls on to the methods inherited from it. Numbers pass through `read()` and
 * `write()`, which check access and open their own `NodeFamily::Call`. The limits, the increment
 * and the text are taken from internal methods that don't do so, so the methods here open the
 * `Call` first.
 */
#pragma once

#include "supplementary/devicedrivers/genapi/node_map/node.h"

namespace GenApi {

// These classes add the public interface of a number or a string to the node class that provides its value.

template <typename Source>
class IntegerFeature final : public Source, public IInteger {
public:
    using Source::Source;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIInteger; }
    std::int64_t GetValue(bool, bool ignoreCache) const override { return this->read(ignoreCache).whole(); }
    void SetValue(std::int64_t value, bool verify) override { this->write(value, verify); }
    std::int64_t GetMin() const override {
        // The `Call` must exist before `minimum()` runs, because the limit can depend on other
        // nodes. Access isn't checked here, unlike in `GetValue()`.
        const NodeFamily::Call call(*this);
        return this->minimum().whole();
    }
    std::int64_t GetMax() const override {
        const NodeFamily::Call call(*this);
        return this->maximum().whole();
    }
    std::int64_t GetInc() const override {
        const NodeFamily::Call call(*this);
        return this->increment();
    }
    std::string GetUnit() const override { return this->inheritedText(Element::Unit); }
    ERepresentation GetRepresentation() const override { return this->representation(); }
};

template <typename Source>
class FloatFeature final : public Source, public IFloat {
public:
    using Source::Source;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIFloat; }
    double GetValue(bool, bool ignoreCache) const override { return this->read(ignoreCache).real(); }
    // The double reaches `write()` as a real number, so the range is checked if `verify` is set,
    // but no step size.
    void SetValue(double value, bool verify) override { this->write(value, verify); }
    double GetMin() const override {
        const NodeFamily::Call call(*this);
        return this->minimum().real();
    }
    double GetMax() const override {
        const NodeFamily::Call call(*this);
        return this->maximum().real();
    }
    std::int64_t GetDisplayPrecision() const override { return this->displayPrecision(); }
    std::string GetUnit() const override { return this->inheritedText(Element::Unit); }
};

template <typename Source>
class StringFeature final : public Source, public IString {
public:
    using Source::Source;

    EInterfaceType GetPrincipalInterfaceType() const override { return intfIString; }
    std::string ToString(bool, bool ignoreCache) const override {
        const NodeFamily::Call call(*this);
        // Clearing comes before the access check, so that the check doesn't rely on the old cached
        // values either.
        if (ignoreCache)
            this->family().clearCachesUsedBy(*this);
        this->requireReadable();
        return this->text();
    }
    // The second parameter is ignored: a text has no range to verify, so only the access mode is
    // checked.
    void SetValue(const std::string& value, bool) override {
        const NodeFamily::Call call(*this);
        this->requireWritable();
        this->assignText(value);
    }
};

} // namespace GenApi
