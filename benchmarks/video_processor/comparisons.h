/*
 * Declares the builders whose lists the benchmark joins into one run.
 */
#pragma once

#include "benchmarks/comparison.h"

std::vector<Comparison> demosaicComparisons();
std::vector<Comparison> formatComparisons();
