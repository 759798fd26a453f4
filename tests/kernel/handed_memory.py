"""Checks that nothing else uses the memory that a system was told is free.

The simulated board lists the memory that devices go on using at the hand-over.
"""
import itertools
import json
import mmap
import struct
import subprocess

RAM, PAGE, LARGEST_PAGE = 0x80000000, 4096, 65536
TREE = b"\xd0\x0d\xfe\xed"
USABLE = (1, 2, 3, 4, 7)  # UEFI's memory types for loader, boot services, and conventional memory
RUNTIME = 1 << 63


class Pages:
    """A value for each page of RAM."""

    def __init__(self, size):
        self.values = bytearray(size // PAGE)

    def span(self, start, size):
        return slice(max(start - RAM, 0) // PAGE, max(start + size - RAM + PAGE - 1, 0) // PAGE)

    def paint(self, ranges, value):
        for start, size in ranges:
            span = self.span(start, size)
            self.values[span] = bytes([value]) * len(self.values[span])

    def of(self, start, size):
        return set(self.values[self.span(start, size)])


def get(*arguments):
    """Returns the words of a property, or the names of children. The list is empty if there are none."""
    return subprocess.run(["fdtget", "-d", "", *arguments], capture_output=True).stdout.decode().split()


def number(tree, node, name):
    return int("".join(f"{int(cell, 16):08x}" for cell in get("-t", "x", tree, node, name)) or "0", 16)


def regions(tree, parent, prefix=""):
    """Returns the memory ranges of a node's enabled children."""
    for name in get("-l", tree, parent):
        node = f"{parent.rstrip('/')}/{name}"
        if name.startswith(prefix) and get(tree, node, "status") in ([], ["okay"]):
            cells = (int(cell, 16) for cell in get("-t", "x", tree, node, "reg"))
            yield from ((a << 32 | b, c << 32 | d) for a, b, c, d in zip(cells, cells, cells, cells))


def find_tree(memory, x0):
    """Returns the tree's offset in memory, and whether the system is started through UEFI, where x0 isn't the tree."""
    if memory[x0 - RAM:x0 - RAM + 4] == TREE:
        return x0 - RAM, False
    word = -1
    while (word := memory.find(b"linux,uefi-mmap-start\0", word + 1)) >= 0:  # also found in the kernel's code
        place = memory.rfind(TREE, 0, word)
        if place % 8 == 0 and place + struct.unpack_from(">I", memory, place + 4)[0] > word:
            return place, True
    raise AssertionError("the system gets no device tree")


def told_by_uefi(way, memory, tree):
    start, size, step = (number(tree, "/chosen", f"linux,uefi-mmap-{name}") for name in ("start", "size", "desc-size"))
    free = Pages(len(memory))
    for at in range(start - RAM, start - RAM + size, step):
        kind, _, first, _, pages, attributes = struct.unpack_from("<IIQQQQ", memory, at)
        free.paint([(first, pages * PAGE)], kind in USABLE)
        if attributes & RUNTIME:
            assert first % LARGEST_PAGE == pages * PAGE % LARGEST_PAGE == 0, \
                f"{way}: runtime services at {first:#x} share a page of 64 KiB with others"
    return free


def told_by_tree(way, memory, place, tree, kernel):
    free = Pages(len(memory))
    free.paint(regions(tree, "/", "memory"), 1)
    free.paint(regions(tree, "/reserved-memory"), 0)
    ramdisk = number(tree, "/chosen", "linux,initrd-start")
    placed = [(kernel, struct.unpack_from("<Q", memory, kernel - RAM + 16)[0], "kernel"),
              (ramdisk, number(tree, "/chosen", "linux,initrd-end") - ramdisk, "ramdisk"),
              (place + RAM, struct.unpack_from(">I", memory, place + 4)[0], "device tree")]
    for start, size, name in placed:
        assert free.of(start, size) <= {1}, f"{way}: the {name} at {start:#x} is in reserved memory"
    for (start, size, name), (following, _, other) in itertools.pairwise(sorted(placed)):
        assert start + size <= following, f"{way}: the {name} at {start:#x} overlaps the {other}"
    return free


def check_memory(folder, way):
    with open(f"{folder}/{way}/regs.json") as file:
        registers = json.load(file)
    with open(f"{folder}/{way}/ram.bin", "rb") as file:
        memory = mmap.mmap(file.fileno(), 0, access=mmap.ACCESS_READ)
    place, through_uefi = find_tree(memory, registers["x0"])
    tree = f"{folder}/{way}/tree"
    with open(tree, "wb") as file:
        file.write(memory[place:place + struct.unpack_from(">I", memory, place + 4)[0]])
    free = told_by_uefi(way, memory, tree) if through_uefi else told_by_tree(way, memory, place, tree, registers["pc"])
    # The display goes on reading its frame buffer until the system has a driver for it. A system that isn't told of the
    # frame buffer can't draw, so it may use this memory for anything else.
    drawn = through_uefi or any(regions(tree, "/", "framebuffer@"))
    for user, start, size in registers["memory_in_use"]:
        if user != "ltdc" or drawn:
            assert free.of(start, size) <= {0}, f"{way}: {user} still uses {start:#x}, which the system was told is free"
