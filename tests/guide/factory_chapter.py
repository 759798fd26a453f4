"""Flashing and testing many boards."""
import os
import shutil
from contextlib import contextmanager

from reader import PROMPT, Failure

MIB = 1 << 20


def make_image(reader, name, size):
    """Makes an image with data at its beginning and its end, and a hole between."""
    with open(reader.file(name), "wb") as file:
        file.write(os.urandom(50000))
        file.seek(size - 50000)
        file.write(os.urandom(50000))
    reader.compute(f"cp /host/{name} .\n")


@contextmanager
def serving(reader, commands):
    """Types commands at the board. The last one runs until the context ends, by Ctrl-C."""
    *lines, last = commands.splitlines()
    for line in lines:
        reader.type(line)
    reader.board.type(last)
    yield
    reader.board.type("^C")
    reader.board.talk.until(PROMPT)


@contextmanager
def disk_of_the_computer(reader, commands):
    """Makes /dev/sdX the disk that the board provides, instead of the card reader."""
    with serving(reader, commands):
        reader.computer.run("appear /dev/sda; ln -sfn sda /dev/sdX")
        try:
            yield
        finally:
            reader.computer.run("ln -sfn vda /dev/sdX")
    reader.computer.run("for i in $(seq 100); do [ -e /dev/sda ] || break; usleep 100000; done")


def brings_the_image(reader, name, place, size):
    """Checks that the next block's command writes the whole image, and that it fails if the image is too large."""
    command = reader.next_block("sh")
    make_image(reader, name, size)
    reader.compute(command)
    with open(reader.file(name), "rb") as image, open(reader.file(place), "rb") as medium:
        if image.read() != medium.read(size):
            raise Failure(f"the image did not arrive:\n{command}")
    make_image(reader, name, size + 4096)
    reader.compute(command, succeeds=False)


def copy_the_emmc(reader):
    def identity(emmc):
        reader.switch_on("--emmc", emmc)
        return reader.type("printenv serial# ethaddr")

    size = 8 * MIB
    with open(reader.file("emmc.img"), "wb") as file:
        file.truncate(size)
    own = identity("emmc.img")
    reader.type("env set -f serial# 1; env set -f ethaddr 02:00:00:00:00:01; saveenv")
    shutil.copy(reader.file("emmc.img"), reader.file("old copy.img"))
    commands = reader.next_block("")
    with disk_of_the_computer(reader, commands):
        reader.at_computer()
    reader.compute("cp system.img /host/copy.img\n")
    assert identity("copy.img") == own
    with disk_of_the_computer(reader, commands.splitlines()[-1]):
        brings_the_image(reader, "system.img", "copy.img", size)
    with disk_of_the_computer(reader, reader.in_text("ums 0 mmc 1.1")):
        reader.compute("echo firmware | dd of=/dev/sdX conv=fsync,nocreat\n")
    with open(reader.file("copy.img.boot1"), "rb") as area:
        assert area.read(8) == b"firmware"

    assert identity("old copy.img") != own
    reader.board.type(commands.split("\n")[0] + "; reset\r")
    reader.board.talk.until("Hit any key")
    reader.board.talk.until(PROMPT)
    assert reader.type("printenv serial# ethaddr") == own


def write_without_typing(reader):
    size = 40 * MIB  # too much for a single download
    with open(reader.file("emmc.img"), "wb") as file:
        file.write(b"\xa5" * size)  # like the eMMC of a used board
    reader.switch_on("--sd", "card.img", "--emmc", "emmc.img")
    with serving(reader, reader.next_block("")):
        pass
    reader.switch_on("--sd", "card.img", "--emmc", "emmc.img", left_alone=True)
    brings_the_image(reader, "system.img", "emmc.img", size)


def write_to_flash(reader):
    reader.switch_on("--nor", "nor.img")
    reader.type("setenv dfu_alt_info 'mtd nor1=nor1 raw 0 20000'")  # writing only the first blocks saves time
    with serving(reader, reader.next_block("")):
        reader.computer.run("for i in $(seq 100); do dfu-util -l | grep -q nor1 && break; usleep 100000; done")
        brings_the_image(reader, "flash.img", "nor.img", 0x20000)


def test_each_board(reader):
    check, run = reader.next_block("").splitlines()
    for slot, outcome in ("--sd", "FAIL"), ("--emmc", "PASS"):
        reader.switch_on(slot, "card.img")
        reader.type(check)
        assert reader.type(run).endswith(f"\n{outcome}\n")


def program_fuses(reader):
    reader.switch_on()
    reader.at_prompt()
    reader.type("fuse prog -y 0 0x3c 0x2 && fuse cmp 0 0x3c 0x2", succeeds=False)


JOBS = {
    "Copy the eMMC of a finished board to others": copy_the_emmc,
    "Write an image without typing on each board": write_without_typing,
    "Write to flash memory": write_to_flash,
    "Test each board": test_each_board,
    "Program fuses": program_fuses,
}
