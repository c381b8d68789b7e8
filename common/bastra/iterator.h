#pragma once

namespace Bastra {

/// A position in one of the containers of this folder, which modules can pass to each other. Keeps the
/// standard container's iterator on the heap. Valid as long as its element exists.
template <typename Position, typename Element>
class Iterator {
public:
    explicit Iterator(Position position) : m_position(new Position(position)) {}
    Iterator(const Iterator& other) : m_position(new Position(*other.m_position)) {}
    virtual ~Iterator() { delete m_position; }
    Iterator& operator=(const Iterator& other) {
        *m_position = *other.m_position;
        return *this;
    }

    Element& operator*() const { return **m_position; }
    Element* operator->() const { return &**m_position; }
    Iterator& operator++() {
        ++*m_position;
        return *this;
    }
    Iterator operator++(int) {
        Iterator before(*this);
        ++*m_position;
        return before;
    }
    bool operator==(const Iterator& other) const { return *m_position == *other.m_position; }

    const Position& position() const { return *m_position; }

private:
    Position* m_position;
};

} // namespace Bastra
