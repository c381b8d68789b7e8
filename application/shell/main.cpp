/*
 * Hands the command line to `runApplication` and returns its exit code.
 */
#include "application/shell/start_up.h"

int main(int argc, char** argv) {
    return Ostrel::runApplication(argc, argv);
}
