#pragma once

/// This process gets a folder of its own where the packet filter's socket lies. False: that isn't allowed.
bool makeSocketFolder();
/// Listens there, instead of whoever did before.
int openFilterSocket();
