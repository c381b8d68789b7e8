// Compares our frame operations with OpenCV's, in the same run and with the same number of threads.

#include "benchmarks/video_processor/comparisons.h"

#include <algorithm>
#include <iterator>

int main() {
    std::vector<Comparison> comparisons = demosaicComparisons();
    std::ranges::move(formatComparisons(), std::back_inserter(comparisons));
    compare(comparisons);
}
