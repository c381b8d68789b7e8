#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

/// Adds the credentials that the camera asked for when it refused the request: Digest where it offers
/// that, else Basic. Nothing, when it asked for none that we know.
void addAuthorization(RtspRequest& request, const QByteArray& user, const QByteArray& password,
                      const RtspParser& refusal);
