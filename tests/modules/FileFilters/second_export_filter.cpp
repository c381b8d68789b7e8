// A second format, for recordings that have several.
#include "tests/modules/FileFilters/fake_export_filter.cpp"
