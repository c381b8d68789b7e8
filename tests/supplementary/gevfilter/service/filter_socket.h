#pragma once

/// Gives this process its own folder for the packet filter's socket. Returns false if that isn't allowed.
bool makeSocketFolder();
/// Listens at the packet filter's address, and replaces any previous listener.
int openFilterSocket();
