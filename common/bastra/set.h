/*
 * Keeps a std::set in a heap-allocated Impl that each Set owns alone, and wraps the iterators of
 * the std::set before handing them out.
 */
#pragma once

#include "common/bastra/iterator.h"

#include <functional>
#include <set>
#include <utility>

namespace Bastra {

template <typename T, typename Compare = std::less<T>>
using set_const_iterator = Iterator<typename std::set<T, Compare>::const_iterator, const T>;
// The same as the const iterator, because changing an element in place could break the order of
// the set.
template <typename T, typename Compare = std::less<T>>
using set_iterator = set_const_iterator<T, Compare>;

/// An ordered set that modules can pass to each other. Copies are deep.
template <typename T, typename Compare = std::less<T>>
class Set {
public:
    using value_type = T;

    Set() : m_impl(new Impl) {}
    Set(const Set& other) : m_impl(new Impl(*other.m_impl)) {}
    virtual ~Set() { delete m_impl; }
    Set& operator=(const Set& other) {
        // Copies the elements into the existing Impl, so m_impl stays the same and self-assignment
        // keeps the contents.
        m_impl->set = other.m_impl->set;
        return *this;
    }

    set_iterator<T, Compare> begin() const { return set_iterator<T, Compare>(m_impl->set.begin()); }
    set_iterator<T, Compare> end() const { return set_iterator<T, Compare>(m_impl->set.end()); }
    set_iterator<T, Compare> find(const T& element) const {
        return set_iterator<T, Compare>(m_impl->set.find(element));
    }

    /// If there already is an equivalent element, keeps it and returns false.
    std::pair<set_iterator<T, Compare>, bool> insert(const T& element) {
        const auto [position, inserted] = m_impl->set.insert(element);
        return {set_iterator<T, Compare>(position), inserted};
    }
    // Returns 1 if an equivalent element was removed, otherwise 0.
    std::size_t erase(const T& element) { return m_impl->set.erase(element); }
    std::size_t size() const { return m_impl->set.size(); }

private:
    struct Impl {
        Impl() = default;
        Impl(const Impl&) = default;
        virtual ~Impl() = default;
        std::set<T, Compare> set;
    };
    // Never null. The declared copy constructor suppresses a move constructor, so even a temporary
    // is copied and keeps its own Impl.
    Impl* m_impl;
};

} // namespace Bastra
