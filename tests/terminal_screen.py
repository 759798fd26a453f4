#!/usr/bin/python3
"""Shows standard input on a terminal emulator of the given size and prints its lines."""
import sys

import pyte

columns, lines = int(sys.argv[1]), int(sys.argv[2])
screen = pyte.Screen(columns, lines)
pyte.ByteStream(screen).feed(sys.stdin.buffer.read())
for line in range(lines):
    print("".join(screen.buffer[line][column].data for column in range(columns)))
