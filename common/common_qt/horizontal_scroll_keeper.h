#pragma once

#include <QAbstractItemView>
#include <QScrollBar>

namespace CommonQt {

/// A table that doesn't scroll horizontally when a row is selected. Otherwise, a long text could move the
/// columns before it out of view.
template <typename Table>
class HorizontalScrollKeeper : public Table {
public:
    using Table::Table;

    void scrollTo(const QModelIndex& index, QAbstractItemView::ScrollHint hint) override {
        const int position = this->horizontalScrollBar()->value();
        Table::scrollTo(index, hint);
        this->horizontalScrollBar()->setValue(position);
    }
};

} // namespace CommonQt
