# Writes the source file OUTPUT: a stamp of the HEADERS that the program and its modules share.
foreach(header ${HEADERS})
  file(SHA256 ${header} hash)
  string(APPEND hashes ${hash})
endforeach()
string(SHA256 stamp "${hashes}")
file(WRITE ${OUTPUT} "extern \"C\" __attribute__((visibility(\"default\"))) const char* qvInterfaceStamp() {
    return \"${stamp}\";
}\n")
