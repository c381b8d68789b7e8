#include "common/misb/qvmisb.h"

// Defined here, so that the library contains the virtual tables and the type information of these classes.
iCompEngine::~iCompEngine() = default;
iDecompEngine::~iDecompEngine() = default;
iMISBEncoder::~iMISBEncoder() = default;
iMISBDecoder::~iMISBDecoder() = default;
