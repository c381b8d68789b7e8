#pragma once

#include "benchmarks/gige_reception/reception.h"

/// Uses the built module in the same way as the program.
Reception receiveWithOstrel(const Transmission& transmission);

enum class AravisSource { Socket, PacketRing };
Reception receiveWithAravis(const Transmission& transmission, AravisSource source);
