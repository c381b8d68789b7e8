#define FAKE_CAMERA_OWN_FRAMES
#include "fake_camera.cpp"
