/*
 * Wraps a std::list that lives on the heap, so that the wrapper itself holds little more than a
 * pointer. Its methods forward to that list and wrap the positions they return in the heap-based
 * Iterator. Each List owns its implementation alone.
 */
#pragma once

#include "common/bastra/iterator.h"

#include <list>

namespace Bastra {

template <typename T>
using ListIterator = Iterator<typename std::list<T>::iterator, T>;
template <typename T>
using ListConstIterator = Iterator<typename std::list<T>::const_iterator, const T>;

/// A list that modules can pass to each other. Copies are deep.
template <typename T>
class List {
public:
    using value_type = T;

    List() : m_impl(new std::list<T>) {}
    List(const List& other) : m_impl(new std::list<T>(*other.m_impl)) {}
    virtual ~List() { delete m_impl; }
    // Assigns the elements and keeps the own std::list object. Assigning a list to itself is
    // harmless, since std::list handles it.
    List& operator=(const List& other) {
        *m_impl = *other.m_impl;
        return *this;
    }

    ListIterator<T> begin() { return ListIterator<T>(m_impl->begin()); }
    ListIterator<T> end() { return ListIterator<T>(m_impl->end()); }
    ListConstIterator<T> begin() const { return ListConstIterator<T>(m_impl->cbegin()); }
    ListConstIterator<T> end() const { return ListConstIterator<T>(m_impl->cend()); }

    // The list must not be empty.
    T& front() { return m_impl->front(); }
    const T& front() const { return m_impl->front(); }
    void push_back(const T& element) { m_impl->push_back(element); }
    // Inserts in front of the given position, so end() appends. Returns the position of the new
    // element.
    ListIterator<T> insert(ListIterator<T> before, const T& element) {
        return ListIterator<T>(m_impl->insert(before.position(), element));
    }
    // Returns the position after the erased element. Loops must go on from there, because the
    // iterator passed in is no longer valid. end() can't be erased.
    ListIterator<T> erase(ListIterator<T> element) {
        return ListIterator<T>(m_impl->erase(element.position()));
    }
    void clear() { m_impl->clear(); }
    bool empty() const { return m_impl->empty(); }

    bool operator==(const List& other) const { return *m_impl == *other.m_impl; }

private:
    std::list<T>* m_impl;
};

} // namespace Bastra
