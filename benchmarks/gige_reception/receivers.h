#pragma once

#include "benchmarks/gige_reception/reception.h"

/// The built module, from the program's side.
Reception receiveWithOstrel(const Transmission& transmission);

enum class AravisSource { Socket, PacketRing };
Reception receiveWithAravis(const Transmission& transmission, AravisSource source);
