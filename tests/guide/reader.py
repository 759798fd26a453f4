"""Follows GUIDE.md and BOARDS.md, and uses the commands in its blocks exactly as they are.

A block marked "sh" is run on a computer, one marked "text" is the contents of a file, and the others are typed at the
board's prompt. The computer is a stock Linux with the programs and files of the machine that runs the tests. What it
changes there is discarded in the end. /dev/sdX is its card reader, and the board is connected to its USB port.
"""
import itertools
import json
import os
import re
import shutil
import struct
import subprocess
import sys
import tempfile

sys.path.insert(0, os.path.join(os.path.dirname(os.path.realpath(__file__)), "../linux"))
from machines import PROMPT, Board, Failure, Linux

SOURCE = os.path.realpath(os.path.join(os.path.dirname(__file__), "../.."))
CARD_SIZE = 256 << 20
RAM = 0x80000000
KERNEL_NAME = 64  # after the header

# /computer is the root folder of the machine that runs the tests, where changes only last as long as the computer runs.
# /host is the shared folder.
COMPUTER = """
mkdir -p /machine /changes /computer
mount -t 9p -o trans=virtio,version=9p2000.L,msize=262144,cache=loose,ro machine /machine
mount -t tmpfs changes /changes && mkdir /changes/upper /changes/work
mount -t overlay -o lowerdir=/machine,upperdir=/changes/upper,workdir=/changes/work computer /computer
for place in proc sys dev host; do mkdir -p /computer/$place; mount -o bind /$place /computer/$place; done
for part in "" 1 2 3 4; do ln -s vda$part /dev/sdX$part; done
"""


class Section:
    def __init__(self):
        self.blocks, self.text = [], ""  # blocks: pairs of kind and contents


def read_guide():
    """Returns the sections of both files by their headings."""
    sections, heading = {}, None
    with open(f"{SOURCE}/GUIDE.md") as guide, open(f"{SOURCE}/BOARDS.md") as boards:
        lines = itertools.chain(guide, boards)
        for line in lines:
            if line.startswith("#"):
                heading = line.strip("# \n")
                if heading in sections:
                    raise Failure(f'there are two sections "{heading}"')
                sections[heading] = Section()
            elif line.startswith("```"):
                text = "".join(iter(lambda: next(lines), "```\n"))
                sections[heading].blocks.append((line[3:].strip(), text))
            else:
                sections[heading].text += line
    return sections


class Reader:
    """Follows one section. Each method that follows the guide takes the next block."""

    def __init__(self, build, folder, computer, section):
        self.build, self.folder, self.computer = build, folder, computer
        self.blocks, self.text = iter(section.blocks), section.text
        self.board = None

    def in_text(self, start):
        """Returns a command that is part of a sentence and begins with `start`."""
        found = re.search(f"`({re.escape(start)}[^`]*)`", self.text)
        if not found:
            raise Failure(f'no sentence has a command "{start}..."')
        return found[1]

    def next_block(self, kind):
        found, text = next(self.blocks, (None, None))
        if found != kind:
            raise Failure(f'the next block is "{found}", not "{kind}":\n{text}')
        return text

    # --- The folder that board and computer share ---

    def file(self, name):
        return os.path.join(self.folder, name)

    def read(self, name):
        with open(self.file(name), "rb") as file:
            return file.read()

    def write(self, name, content):
        os.makedirs(os.path.dirname(self.file(name)), exist_ok=True)
        with open(self.file(name), "wb") as file:
            file.write(content)

    # --- The computer ---

    def at_computer(self):
        """Runs the next block's commands in the source folder, and returns what they print."""
        return self.compute(self.next_block("sh"))

    def compute(self, script, succeeds=True):
        """Like at_computer(), but for commands that aren't in the guide: preparations and checks."""
        self.write("commands", script.encode())
        self.computer.run("blockdev --flushbufs /dev/vda; blockdev --rereadpt /dev/vda")
        said, status = self.computer.run(
            # By its path, because busybox would run its own shell for "sh", which prefers busybox's simpler tools.
            f"chroot /computer /bin/sh -c 'cd {SOURCE} && PATH=$PATH:/usr/sbin:/sbin exec /bin/sh -e /host/commands'; "
            "status=$?; sync; (exit $status)")
        if (status == 0) != succeeds:
            raise Failure(f"{script}returned {status}:\n{said}")
        return said

    def copy_board(self):
        """Makes the copy of the board's files that other sections start from, as "Make a device tree" says."""
        self.compute("rm -rf my-board\n" + read_guide()["Make a device tree"].blocks[0][1])

    def make_disk(self, name, files, partition=2):
        """Makes an image file of a card or stick in the shared folder, with these files and a partition for
        settings."""
        disk = self.file(name)
        with open(disk, "wb") as file:
            file.truncate(CARD_SIZE)
        with tempfile.TemporaryDirectory() as root:
            for path, content in files.items():
                os.makedirs(os.path.dirname(f"{root}/{path}"), exist_ok=True)
                with open(f"{root}/{path}", "wb") as file:
                    file.write(content)
            for command in (f"sgdisk --new=4:2048:+1M --typecode=4:3de21764-95bd-54bd-a5c3-4abe786f38a8 "
                            f"--new={partition}:4096:0 --attributes={partition}:set:2 {disk}",
                            f"mke2fs -t ext4 -O ^metadata_csum,^orphan_file -d {root} -E offset={2 << 20} {disk} 64M"):
                subprocess.run(command.split(), env={**os.environ, "PATH": os.environ["PATH"] + ":/usr/sbin:/sbin"},
                               capture_output=True, check=True)

    # --- The board ---

    def loader_with_defaults(self):
        """Returns the file name of a loader that has the next block's lines among its default settings. Instead of
        building one, this overwrites a long setting in the image."""
        new = "".join(re.findall('"(.*)"', self.next_block("text"))).replace("\\0", "\0").encode() + b"rest="
        image = self.read(f"{self.build}/q-tarn.bin")
        start = image.index(b"\0raucboot=", image.index(b"bootcmd=run bootcmd_vexor\0")) + 1
        end = image.index(b"\0", start)
        self.write("loader.bin", image[:start] + new.ljust(end - start, b"-") + image[end:])
        return "loader.bin"

    def switch_on(self, *options, left_alone=False):
        """Switches on a board with these options. It stops at its prompt, unless `left_alone`."""
        self.switch_off()
        shutil.rmtree(self.file("system"), ignore_errors=True)
        self.board = Board(self.build, self.folder, "--handover", "system", *options, left_alone=left_alone)

    def switch_off(self):
        if self.board:
            self.board.process.kill()
            self.board.process.wait()
            self.board = None

    def at_prompt(self):
        """Types the next block's lines, which must succeed; returns what the board prints."""
        return "".join(self.type(line) for line in self.next_block("").splitlines())

    def type(self, line, succeeds=True):
        """Types a line that isn't in the guide, and returns what the board prints. The line must fail if `succeeds` is
        false."""
        self.board.type(line)
        said = self.board.talk.until(PROMPT).split("\n", 1)[-1]
        self.board.type("echo $?")
        status = self.board.talk.until(PROMPT).split("\n")[-2]
        if (status == "0") != succeeds:
            raise Failure(f"{line}\nreturned {status}:\n{said}")
        return said

    def start_at_prompt(self):
        """Types the next block, whose last line starts a system."""
        *lines, last = self.next_block("").splitlines()
        for line in lines:
            self.type(line)
        self.board.type(last)
        return self.started_system()

    def started_system(self):
        """Waits until the board enters a kernel made by kernel(). Returns its name and its command line. Nothing can be
        typed any more."""
        self.board.process.stdin.close()  # without more input to come, waiting takes the board no real time
        console = self.board.talk.until(None)
        if not os.path.exists(self.file("system/regs.json")):
            raise Failure(f"no system was started:\n{console[-3000:]}")
        registers = json.loads(self.read("system/regs.json"))
        with open(self.file("system/ram.bin"), "rb") as file:
            def memory(address, size):
                file.seek(address - RAM)
                return file.read(size)
            name = memory(registers["pc"] + KERNEL_NAME, 64).split(b"\0")[0].decode()
            tree = memory(registers["x0"], struct.unpack(">I", memory(registers["x0"] + 4, 4))[0])
        self.write("system/tree", tree)
        arguments = subprocess.run(["fdtget", self.file("system/tree"), "/chosen", "bootargs"], capture_output=True)
        return name, arguments.stdout.decode().strip()


def kernel(name):
    """Returns a file that the loader takes for a Linux kernel, with a name to recognise it by."""
    header = struct.pack("<2I3Q24x4sI", 0x14000000, 0, 0, 1 << 20, 0xA, b"ARM\x64", 0)
    return header.ljust(KERNEL_NAME, b"\0") + name.encode().ljust(4096 - KERNEL_NAME, b"\0")
