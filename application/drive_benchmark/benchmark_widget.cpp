#include "application/drive_benchmark/benchmark_widget.h"

namespace Ostrel {

BenchmarkWidget::BenchmarkWidget() = default;

} // namespace Ostrel
