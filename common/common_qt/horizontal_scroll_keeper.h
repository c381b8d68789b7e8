#pragma once

#include <QAbstractItemView>
#include <QScrollBar>

namespace CommonQt {

/// A table whose columns stay where they are when a row is chosen: a long text would take those
/// before it out of sight.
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
