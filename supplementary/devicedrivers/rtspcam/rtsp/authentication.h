#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

/// Who asks, and what he has told the camera so far.
struct RtspCredentials {
    QByteArray user;
    QByteArray password;
    /// The camera's last challenge, and how many requests have answered it.
    QByteArray nonce = {};
    int nonceCount = 0;
};

/// Adds the credentials that the camera asked for when it refused the request: Digest where it offers
/// that, else Basic. Nothing, when it asked for none that we know.
void addAuthorization(RtspRequest& request, RtspCredentials& credentials, const RtspParser& response);

/// The algorithm of a refusal that can't be answered for lack of it; else empty.
QString unknownAlgorithm(const RtspParser& response);
