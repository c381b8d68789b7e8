#include "common/misb/qvmisb.h"

// Here, so that the classes' tables and type information are the library's own.
iCompEngine::~iCompEngine() = default;
iDecompEngine::~iDecompEngine() = default;
iMISBEncoder::~iMISBEncoder() = default;
iMISBDecoder::~iMISBDecoder() = default;
