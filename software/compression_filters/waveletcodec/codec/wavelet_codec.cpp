#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"
