#!/usr/bin/env python3
"""Counts the loader's instructions for the expensive parts of a boot. usage: benchmark.py [build folder]"""
import os
import random
import struct
import subprocess
import sys
import tempfile

SIZE = 30 << 20
SOURCE, DESTINATION, TREE = 0x90000000, 0x98000000, 0x8A000000


def kernel():
    """An arm64 Image header, and data that can be compressed about as well as a kernel."""
    header = struct.pack("<2I6Q2I", 0, 0, 0, SIZE, 8, 0, 0, 0, 0x644D5241, 0)
    chance = random.Random(1)
    words = [chance.randbytes(8) for _ in range(4096)]
    body = b"".join(chance.choices(words, k=(SIZE - len(header)) // 8))
    return header + body


def instructions(build, folder, command, file=None, tree=None, card=None, stick=None):
    """Runs a command, or without one, lets the board start by itself. Returns the numbers of instructions up to
    certain points of the run, such as "prompt" or "end"."""
    loads = [word for name, address in ((file, SOURCE), (tree, TREE)) if name
             for word in ("--load", f"{folder}/{name}@{address:#x}")]
    if card:
        loads += ["--sd", f"{folder}/{card}"]
    if stick:
        loads += ["--usb-stick", f"{folder}/{stick}"]
    subprocess.run([f"{build}/simboard", "--limit", "600", "--no-reboot", "--stats", f"{folder}/stats", "--handover",
                    f"{folder}/handover", *loads], input=f"x\n{command}\npoweroff\n".encode() if command else b"", timeout=300, check=True,
                   stdout=subprocess.DEVNULL)
    with open(f"{folder}/stats") as stats:
        return {name: int(count) for name, count, _ in (line.rsplit(maxsplit=2) for line in stats.readlines()[1:])}


def make_ext4_card(folder, size, names):
    """Makes an SD card with an ext4 volume that has a file and a directory with many names."""
    subprocess.run(["rm", "-rf", f"{folder}/card", f"{folder}/files"], check=True)
    os.makedirs(f"{folder}/files/names")
    with open(f"{folder}/files/contents", "wb") as file:
        file.write(b"x" * size)
    for number in range(names):
        open(f"{folder}/files/names/{number:08}.txt", "w").close()
    subprocess.run(f"mke2fs -q -F -t ext4 -O ^metadata_csum -N 16384 -d {folder}/files {folder}/card 300M".split(),
                   check=True, stdout=subprocess.DEVNULL)


def make_fat_card(folder, clusters, size, names):
    """Makes the same kind of card as make_ext4_card(), but with a FAT volume."""
    with open(f"{folder}/contents", "wb") as file:
        file.write(bytes(size))
    # Tools would take minutes to make so many files. Instead, the directory's contents are written as a file, whose
    # entry is then changed to that of a directory.
    with open(f"{folder}/names", "wb") as file:
        file.write(b"".join(b"%08dTXT\x20" % number + bytes(20) for number in range(names)) + bytes(32))
    card = f"{folder}/card"
    for command in (f"rm -f {card}", f"truncate -s 300M {card}", f"mkfs.vfat -F 32 -s {clusters} {card}",
                    f"mcopy -i {card} {folder}/contents {folder}/names ::"):
        subprocess.run(command.split(), check=True, stdout=subprocess.DEVNULL)
    with open(card, "r+b") as file:
        start = file.read(8 << 20)
        entry = start.index(b"NAMES      \x20")
        file.seek(entry)
        file.write(b"NAMES      \x10" + start[entry + 12:entry + 28] + bytes(4))


def files_on_card(build, folder, system, kind, size, names):
    """Prints what the file system costs: for a file, on top of the plain transfer of its blocks, and for each name in a
    directory."""
    def count(command):
        return instructions(build, folder, f"mmc dev 0; {command}", card="card")["end"]
    blocks, volume = size // 512, f"{size >> 20} MiB{kind}"
    for name, file, transfer in (("load", "contents", f"mmc read {SOURCE:x} 0 {blocks:x}"),
                                 ("save", f"/new {size:x}", f"mmc write {SOURCE:x} 70000 {blocks:x}")):
        cost = (count(f"{name} mmc 0 {SOURCE:x} {file}") - count(transfer)) / size
        print(f"{system + ' ' + name:13}{cost:8.3f} instructions per byte, without the transfer ({volume})")
    nothing = count("true")
    for name, command in (("ls", "ls mmc 0 /names"), ("new file", f"save mmc 0 {SOURCE:x} /names/new 1")):
        print(f"{system + ' ' + name:13}{(count(command) - nothing) // names:8} instructions per name, of {names}")


def storage(build, folder):
    """The costs per byte and per name should not depend on the size of a file or directory."""
    for size, names in ((32 << 20, 5000), (64 << 20, 10000)):
        make_ext4_card(folder, size, names)
        files_on_card(build, folder, "ext4", "", size, names)
    for clusters, size, names in ((1, 32 << 20, 5000), (1, 64 << 20, 10000), (8, 64 << 20, 10000)):
        make_fat_card(folder, clusters, size, names)
        files_on_card(build, folder, "FAT", f", clusters of {clusters * 512} bytes", size, names)


def start_from_card(build, folder):
    """Starts a system from a card like a distribution's, without input at the console."""
    os.makedirs(f"{folder}/system/extlinux")
    os.link(f"{folder}/Image", f"{folder}/system/Image")
    os.link(f"{build}/vexor-board.dtb", f"{folder}/system/board.dtb")
    with open(f"{folder}/system/extlinux/extlinux.conf", "w") as file:
        file.write("default linux\nlabel linux\nlinux /Image\nfdt /board.dtb\nappend root=/dev/mmcblk0p2\n")
    for command in (f"rm -f {folder}/card", f"truncate -s 66M {folder}/card",
                    f"sgdisk --new=1:2048:+64M --attributes=1:set:2 {folder}/card",
                    f"mke2fs -q -F -t ext4 -E offset={1 << 20} -d {folder}/system {folder}/card 64M"):
        subprocess.run(command.split(), check=True, stdout=subprocess.DEVNULL)
    count = instructions(build, folder, None, card="card")["hand-over"]
    print(f"start        {count:,} instructions from power-on to the hand-over of a 30 MiB kernel on a card")


def read_stick(build, folder):
    """Measures reading from a high-speed USB stick, without the search for it."""
    subprocess.run(["truncate", "-s", str(SIZE), f"{folder}/stick"], check=True)
    def count(command):
        return instructions(build, folder, f"usb start{command}", stick="stick")["end"]
    cost = (count(f"; usb read {SOURCE:x} 0 {SIZE // 512:x}") - count("")) / SIZE
    print(f"USB stick    {cost:8.3f} instructions per byte")


def main():
    build = sys.argv[1] if len(sys.argv) > 1 else "build"
    with tempfile.TemporaryDirectory(dir=build) as folder:
        data = kernel()
        with open(f"{folder}/Image", "wb") as file:
            file.write(data)
        for command in (f"gzip -k {folder}/Image", f"lz4 -q -B4 {folder}/Image {folder}/Image.lz4",
                        f"openssl dgst -sha256 -binary -out {folder}/hash {folder}/Image"):
            subprocess.run(command.split(), check=True)
        fit = f"""/dts-v1/; / {{ description = "benchmark"; timestamp = <1>; images {{ data {{ description = "data";
            type = "firmware"; data = /incbin/("{folder}/Image");
            hash {{ algo = "sha256"; value = /incbin/("{folder}/hash"); }}; }}; }}; configurations {{ }}; }};"""
        subprocess.run(["dtc", "-q", "-O", "dtb", "-o", f"{folder}/fit"], input=fit.encode(), check=True)
        subprocess.run(["dtc", "-q", "-O", "dtb", "-o", f"{folder}/tree"], input=b"/dts-v1/; / { };", check=True)

        nothing = instructions(build, folder, "true")["end"]
        for name, command, file in (
                ("CRC-32", f"crc32 {SOURCE:x} {SIZE:x}", "Image"),
                ("SHA-256", f"iminfo {SOURCE:x}", "fit"),
                ("gzip", f"unzip {SOURCE:x} {DESTINATION:x}", "Image.gz"),
                ("LZ4", f"unlz4 {SOURCE:x} {DESTINATION:x} {SIZE:x}", "Image.lz4"),
                ("memory copy", f"cp.b {SOURCE:x} {DESTINATION:x} {SIZE:x}", "Image")):
            count = instructions(build, folder, command, file)["end"] - nothing
            print(f"{name:12} {count / SIZE:8.3f} instructions per byte")
        read_stick(build, folder)
        start_from_card(build, folder)
        storage(build, folder)
        points = instructions(build, folder, f"booti {SOURCE:x} - {TREE:x}", "Image", "tree")
        print(f"booti        {points['hand-over'] - points['prompt']:,} instructions to the hand-over of a 30 MiB kernel")


if __name__ == "__main__":
    os.environ["LC_ALL"] = "C"
    os.environ["PATH"] += ":/usr/sbin:/sbin"
    main()
