#pragma once

/// The layout of the test clip, for the program that creates it and for tests that recognize its pictures.
namespace TestClip {

inline constexpr int width = 640;
inline constexpr int height = 480;
inline constexpr int picturesPerSecond = 30;
inline constexpr int pictureCount = 300;

/// A row of squares shows the number of each picture. The first two squares are white and black for
/// reference. The others are the bits of the number, highest first, with white for 1.
inline constexpr int squareSize = 40;
inline constexpr int squaresLeft = 24;
inline constexpr int squaresTop = 360;
inline constexpr int bitCount = 9;
inline constexpr int squareCount = 2 + bitCount;

constexpr bool isWhite(int square, int number) {
    return square < 2 ? square == 0 : (number >> (squareCount - 1 - square) & 1) != 0;
}

} // namespace TestClip
