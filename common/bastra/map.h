/*
 * Wraps a std::map inside a heap-allocated Impl that each Map owns alone. Lookups and insertions
 * forward to it, and positions come back wrapped in the heap-based Iterator. A lookup without a
 * match returns end(), as with std::map.
 */
#pragma once

#include "common/bastra/iterator.h"

#include <map>
#include <utility>

namespace Bastra {

// The key is const in the element type, because changing it in place would break the order of the
// map.
template <typename K, typename V>
using map_iterator = Iterator<typename std::map<K, V>::iterator, std::pair<const K, V>>;
template <typename K, typename V>
using map_const_iterator = Iterator<typename std::map<K, V>::const_iterator, const std::pair<const K, V>>;

/// An ordered map that modules can pass to each other. Copies are deep.
template <typename K, typename V>
class Map {
public:
    using value_type = std::pair<const K, V>;

    Map() : m_impl(new Impl) {}
    Map(const Map& other) : m_impl(new Impl(*other.m_impl)) {}
    virtual ~Map() { delete m_impl; }
    Map& operator=(const Map& other) {
        // Copies the content into the existing Impl instead of replacing it, so m_impl stays the
        // same for the whole life of the Map.
        m_impl->map = other.m_impl->map;
        return *this;
    }

    map_iterator<K, V> begin() { return map_iterator<K, V>(m_impl->map.begin()); }
    map_iterator<K, V> end() { return map_iterator<K, V>(m_impl->map.end()); }
    map_const_iterator<K, V> begin() const { return map_const_iterator<K, V>(m_impl->map.cbegin()); }
    map_const_iterator<K, V> end() const { return map_const_iterator<K, V>(m_impl->map.cend()); }
    map_iterator<K, V> find(const K& key) { return map_iterator<K, V>(m_impl->map.find(key)); }
    map_const_iterator<K, V> find(const K& key) const {
        // In a const method the pointer is const, but not the Impl behind it. std::as_const
        // therefore selects the lookup that returns a const_iterator.
        return map_const_iterator<K, V>(std::as_const(m_impl->map).find(key));
    }

    /// Inserts a default value if the key doesn't exist.
    V& operator[](const K& key) { return m_impl->map[key]; }
    /// If the key already exists, keeps its value and returns false.
    std::pair<map_iterator<K, V>, bool> insert(const value_type& element) {
        // position refers to the new element, or to the one that already had this key.
        const auto [position, inserted] = m_impl->map.insert(element);
        return {map_iterator<K, V>(position), inserted};
    }
    void clear() { m_impl->map.clear(); }
    std::size_t size() const { return m_impl->map.size(); }

    bool operator==(const Map& other) const { return m_impl->map == other.m_impl->map; }

private:
    // The virtual destructor makes delete go through the object's own vtable instead of code
    // chosen by the caller's static type. Declaring the copy constructor suppresses the implicit
    // default constructor, so both are spelled out.
    struct Impl {
        Impl() = default;
        Impl(const Impl&) = default;
        virtual ~Impl() = default;
        std::map<K, V> map;
    };
    Impl* m_impl;
};

} // namespace Bastra
