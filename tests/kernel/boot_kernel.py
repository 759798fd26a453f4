#!/usr/bin/env python3
"""Boots the distribution's own Linux kernel through the loader, from each medium and in each image format.

The loader runs on the simulated board up to the hand-over. A system emulator, for whose devices the kernel has drivers,
continues with the memory and registers of that moment. The first program, init.c, prints what the kernel was given.
"""
import argparse
import gzip
import json
import mmap
import os
import re
import shutil
import signal
import socket
import struct
import subprocess
import sys
import time
import zlib

from handed_memory import check_memory

RAM, KERNEL, RAMDISK, TREE = 0x80000000, 0x90000000, 0x98000000, 0x9A000000
MIB = 1 << 20
LOAD = 0x8A000000  # load address of kernels in legacy and FIT images
ENVIRONMENT_PARTITION = "3de21764-95bd-54bd-a5c3-4abe786f38a8"  # where the loader keeps its settings
ARGUMENTS = "earlycon=pl011,0x9000000 console=ttyAMA0 panic=-1 greeting=hello"
EMULATOR = ["qemu-system-aarch64", "-M", "virt,virtualization=on", "-cpu", "cortex-a57", "-m", "1536", "-nic", "none"]

# The cases that go on in the emulator. This takes long, so for the others only the state at the hand-over is checked.
EMULATED = ("card", "nand", "network", "bootefi", "systemd-boot", "fastboot", "bootm-fit")

# The cases in which a UEFI boot loader starts the kernel.
LOADERS = ("systemd-boot", "grub")


def run(*command, **options):
    return subprocess.run(command, check=True, capture_output=True, timeout=120, **options).stdout


def make_ramdisk(build, folder):
    """Makes a ramdisk with one program, built from init.c."""
    source = os.path.join(os.path.dirname(__file__), "init.c")
    run("aarch64-linux-gnu-gcc", "-static", "-O2", source, "-o", f"{folder}/init")
    archive = run("cpio", "-o", "-H", "newc", "--quiet", input=b"init\n", cwd=folder)
    with open(f"{folder}/ramdisk", "wb") as file:
        file.write(gzip.compress(archive))


def make_tree(folder):
    """Makes variants of the emulator's own device tree, with a model name to recognise them by."""
    machine = EMULATOR.copy()
    machine[2] += f",dumpdtb={folder}/machine.dtb"
    run(*machine)
    source = run("dtc", "-q", "-I", "dtb", "-O", "dts", f"{folder}/machine.dtb").decode()
    source = re.sub(r'model = "[^"]*"', 'model = "Q-Tarn test machine"', source, count=1)
    run("dtc", "-q", "-O", "dtb", "-o", f"{folder}/tree", input=source.encode())
    run("dtc", "-q", "-O", "dtb", "-o", f"{folder}/screen-tree", input=f"""{source}
        / {{ screen {{ compatible = "simple-framebuffer"; status = "disabled"; }}; }};""".encode())
    # Another board's tree: the memory that it reserves contains this loader's runtime services.
    source += """/ { reserved-memory { #address-cells = <2>; #size-cells = <2>; ranges;
        firmware@9f000000 { reg = <0 0x9f000000 0 0x1000000>; no-map; }; }; };"""
    run("dtc", "-q", "-O", "dtb", "-o", f"{folder}/reserving-tree", input=source.encode())


def legacy_image(data, load, name):
    """Returns a kernel with a legacy image header: Linux, arm64, not compressed."""
    fields = [0x27051956, 0, int(time.time()), len(data), load, load, zlib.crc32(data), 5, 22, 2, 0, name]
    pack = lambda: struct.pack(">7I4B32s", *fields)
    fields[1] = zlib.crc32(pack())
    return pack() + data


def sign_image(*arguments):
    return run(os.path.join(os.path.dirname(__file__), "../../scripts/sign-image"), *arguments).decode()


def make_key(folder):
    """Makes an RSA key. Returns the device tree source by which a board requires signatures with it."""
    run("openssl", "genrsa", "-out", f"{folder}/key.pem", "2048")
    return "/ { signature { " + sign_image("key", f"{folder}/key.pem", "test", "sha256,rsa2048", 'required = "image";') + " }; };"


def make_fit(folder, kernel):
    """Makes an image with kernel, ramdisk and tree, each with its hash and signed."""
    with open(f"{folder}/kernel.gz", "wb") as file:
        file.write(gzip.compress(kernel, 1))
    nodes = ""
    for name, file, kind, more in (
            ("kernel", "kernel.gz", "kernel", f'os = "linux"; load = <{LOAD}>; entry = <{LOAD}>; compression = "gzip";'),
            ("ramdisk", "ramdisk", "ramdisk", 'os = "linux"; compression = "none";'),
            ("tree", "tree", "flat_dt", 'compression = "none";')):
        nodes += f"""{name} {{ description = "{name}"; type = "{kind}"; arch = "arm64"; {more}
            data = /incbin/("{folder}/{file}"); hash {{ algo = "sha256"; }};
            signature {{ algo = "sha256,rsa2048"; key-name-hint = "test"; }}; }};"""
    source = f"""/dts-v1/; / {{ description = "Linux"; timestamp = <1>; #address-cells = <1>;
        images {{ {nodes} }};
        configurations {{ default = "linux"; linux {{ kernel = "kernel"; ramdisk = "ramdisk"; fdt = "tree"; }}; }}; }};"""
    run("dtc", "-q", "-O", "dtb", "-o", f"{folder}/fit", input=source.encode())
    sign_image("sign", f"{folder}/fit", f"{folder}/key.pem")


def fastboot_image(folder, kernel):
    """Returns the image that the ordinary client sends to a board for starting a kernel."""
    server = socket.create_server(("127.0.0.1", 0))
    server.settimeout(60)
    client = subprocess.Popen(
        ["fastboot", "-s", f"tcp:127.0.0.1:{server.getsockname()[1]}", "--header-version", "2", "--dtb", "tree",
         "--cmdline", ARGUMENTS, "boot", kernel, "ramdisk"], cwd=folder, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    link, image, command = server.accept()[0].makefile("rwb"), b"", b""
    link.write(link.read(4))  # the protocol's version
    while command != b"boot":
        link.flush()
        command = link.read(*struct.unpack(">Q", link.read(8)))
        if command.startswith(b"download:"):
            link.write(struct.pack(">Q", 12) + b"DATA" + command[9:])
            link.flush()
            while len(image) < int(command[9:], 16):
                image += link.read(*struct.unpack(">Q", link.read(8)))
        link.write(struct.pack(">Q", 4) + b"OKAY")
    link.flush()
    client.wait(timeout=60)
    return image


def board_with_key(build, folder, key):
    source = run("dtc", "-q", "-I", "dtb", "-O", "dts", f"{build}/vexor-board.dtb").decode()
    run("dtc", "-q", "-O", "dtb", "-o", f"{folder}/board.dtb", input=(source + key).encode())


def hand_over(build, folder, way, command, files, *options):
    """Runs the loader. Returns whether it entered a kernel, and what it printed. Without a command, nothing is
    typed."""
    place = f"{folder}/{way}"
    shutil.rmtree(place, ignore_errors=True)
    loads = [word for name, address in files for word in ("--load", f"{folder}/{name}@{address:#x}")]
    console = f"x\nsetenv bootargs '{ARGUMENTS}'\n{command}\n" if command else ""
    board = subprocess.run([f"{build}/simboard", "--ram", "512M", "--limit", "60", "--no-reboot", "--handover", place,
                            "--stats", f"{folder}/{way}-stats", *loads, *options], input=console.encode(), capture_output=True, timeout=120)
    return os.path.exists(f"{place}/regs.json"), (board.stdout + board.stderr).decode(errors="replace")


def start_program(registers):
    """Returns a program that loads all registers and jumps to the program counter. It sets ELR, too: a kernel
    started through UEFI is already running, and may be about to make its first exception return. Only x16 is lost,
    whose value the kernel doesn't need at that point."""
    values, table, code = ["sp", "elr", *(f"x{number}" for number in range(31)), "pc"], 160, []

    def load(register, name):  # ldr with an address relative to the instruction
        code.append(0x58000000 | (table + 8 * values.index(name) - 4 * len(code)) // 4 << 5 | register)
    load(0, "sp")
    code.append(0x9100001F)  # mov sp, x0
    load(0, "elr")
    code.append(0xD51C4020)  # msr elr_el2, x0
    for number in range(31):
        load(number, f"x{number}")
    load(16, "pc")
    code.append(0xD61F0200)  # br x16
    return struct.pack(f"<{len(code)}I", *code).ljust(table) + struct.pack("<34Q", *(registers[name] for name in values))


def go_on(folder, way):
    """Continues from the hand-over in the system emulator. Returns the kernel's log."""
    with open(f"{folder}/{way}/regs.json") as file:
        registers = json.load(file)
    assert registers["exception_level"] == 2 and not registers["sctlr"] & 5, registers
    with open(f"{folder}/{way}/start", "wb") as file:
        file.write(start_program(registers))
    log = subprocess.run(
        [*EMULATOR, "-nographic", "-no-reboot",
         "-device", f"loader,file={folder}/{way}/ram.bin,addr=0x80000000,force-raw=on",
         "-device", f"loader,file={folder}/{way}/start,addr=0x50000000,force-raw=on",
         "-device", "loader,addr=0x50000000,cpu-num=0"],
        stdin=subprocess.DEVNULL, capture_output=True, timeout=240)
    return log.stdout.decode(errors="replace").replace("\r", "") + log.stderr.decode()


def check_hand_over(folder, way, arguments):
    """Checks that the kernel is unchanged in memory, and that the tree contains the right ramdisk and arguments.
    check_memory() must have saved the tree."""
    with open(f"{folder}/{way}/regs.json") as file:
        registers = json.load(file)
    with open(f"{folder}/{way}/ram.bin", "rb") as file:
        memory = mmap.mmap(file.fileno(), 0, access=mmap.ACCESS_READ)

    def expect(name, address):
        with open(f"{folder}/{name}", "rb") as file:
            data = file.read()
        assert memory[address - RAM:address - RAM + len(data)] == data, f"{way}: {name} is damaged at {address:#x}"
        return len(data)
    expect("Image", registers["pc"])
    chosen = lambda kind, name: run("fdtget", "-t", kind, f"{folder}/{way}/tree", "/chosen", name).decode().strip()
    address = lambda name: int("".join(f"{int(cell, 16):08x}" for cell in chosen("x", name).split()), 16)
    assert chosen("s", "bootargs") == arguments, chosen("s", "bootargs")
    start = address("linux,initrd-start")
    assert expect("ramdisk", start) == address("linux,initrd-end") - start


def check_instructions(folder, way):
    """Checks that the loader needs few instructions from power-on to the kernel."""
    with open(f"{folder}/{way}-stats") as file:
        count = int(re.search(r"^hand-over\s+(\d+)", file.read(), re.M)[1])
    assert count < 14_000_000, f"{way}: {count:,} instructions to the hand-over"


def boot_menu(place):
    """Returns a menu of two entries, whose files are in `place`, and a default."""
    entry = "label {0}\n  menu label {1}\n  linux {3}Image\n  initrd {3}ramdisk\n  fdt {3}tree\n  append {2}\n"
    return ("menu title Boot menu\ntimeout 30\ndefault linux\n" +
            entry.format("quiet", "Linux, with fewer words", f"{ARGUMENTS} quiet", place) +
            entry.format("linux", "Linux", ARGUMENTS, place))


def make_served_folder(folder):
    """Makes the folder that a server on the network provides."""
    served = f"{folder}/served"
    shutil.rmtree(served, ignore_errors=True)
    os.makedirs(f"{served}/pxelinux.cfg")
    for name in ("Image", "ramdisk", "tree"):
        os.link(f"{folder}/{name}", f"{served}/{name}")
    with open(f"{served}/pxelinux.cfg/default", "w") as file:
        file.write(boot_menu(""))


TOOLS = {"env": {**os.environ, "PATH": os.environ["PATH"] + ":/usr/sbin"}}


def make_root(folder):
    """Makes a folder with the files of an installed system."""
    root = f"{folder}/root"
    shutil.rmtree(root, ignore_errors=True)
    os.makedirs(f"{root}/boot/extlinux")
    for name in ("Image", "ramdisk", "tree"):
        os.link(f"{folder}/{name}", f"{root}/boot/{name}")
    with open(f"{root}/boot/extlinux/extlinux.conf", "w") as file:
        file.write(boot_menu("/boot/"))
    return root


def make_nand(build, folder):
    """Makes a NAND chip with the system in a UBIFS volume, and with volumes for the loader's settings."""
    sizes = ["-m", "2048", "-e", "126976"]
    run("mkfs.ubifs", *sizes, "-c", "800", "-r", f"{folder}/root", "-o", f"{folder}/volume", **TOOLS)
    volumes = [("boot", f"image={folder}/volume\nvol_flags=autoresize\nvol_size=32MiB"),
               ("qtarn_config", "vol_size=8KiB"), ("qtarn_config_r", "vol_size=8KiB")]
    with open(f"{folder}/volumes.ini", "w") as file:
        for number, (name, more) in enumerate(volumes):
            file.write(f"[{name}]\nmode=ubi\nvol_id={number}\nvol_type=dynamic\nvol_name={name}\n{more}\n")
    run("ubinize", "-m", "2048", "-p", "128KiB", "-o", f"{folder}/ubi", f"{folder}/volumes.ini", **TOOLS)
    nand = f"{folder}/nand.img"
    if os.path.exists(nand):
        os.unlink(nand)
    board = subprocess.run(
        [f"{build}/simboard", "--nand", nand, "--load", f"{folder}/ubi@{KERNEL:#x}", "--boot-from", "none",
         "--limit", "60"],
        input=f"x\nmtd write UBI {KERNEL:x} 0 {os.path.getsize(f'{folder}/ubi'):x} && echo all is written\npoweroff\n".encode(),
        capture_output=True, timeout=120, check=True)
    assert b"\nall is written" in board.stdout, board.stdout.decode()


def make_card(folder):
    """Makes an SD card like a distribution's, with two entries in its boot menu."""
    card, partition = f"{folder}/card.img", f"{folder}/partition"
    size = sum(os.path.getsize(f"{folder}/{name}") for name in ("Image", "ramdisk", "tree")) // MIB + 24
    for name, length in ((card, size + 3), (partition, size)):
        with open(name, "wb") as file:
            file.truncate(length * MIB)
    run("sgdisk", f"--new=1:{MIB // 512}:+{size}M", "--attributes=1:set:2", "--new=2:0:0",
        f"--typecode=2:{ENVIRONMENT_PARTITION}", card, **TOOLS)
    run("mke2fs", "-q", "-t", "ext4", "-d", f"{folder}/root", partition, **TOOLS)
    run("dd", f"if={partition}", f"of={card}", "bs=1M", "seek=1", "conv=notrunc,sparse")
    os.unlink(partition)


def make_volume(volume, files):
    """Makes a FAT file system with these files: {source: path in the file system}. Returns its size in MiB."""
    size = sum(os.path.getsize(path) for path in files) // MIB + 8
    with open(volume, "wb") as file:
        file.truncate(size * MIB)
    run("mkfs.vfat", volume, **TOOLS)
    folders = {os.path.dirname(place) for place in files.values()} - {""}
    for path in sorted(folders | {os.path.dirname(path) for path in folders} - {""}):
        run("mmd", "-i", volume, f"::/{path}")
    for path, place in files.items():
        run("mcopy", "-i", volume, path, f"::/{place}")
    return size


def make_boot_card(card, partitions):
    """Makes an SD card with FAT partitions, each given as its type and its files."""
    start, volume = 1, f"{card}.volume"
    with open(card, "wb") as file:
        file.truncate((2 + sum(sum(map(os.path.getsize, files)) // MIB + 8 for _, files in partitions)) * MIB)
    for number, (kind, files) in enumerate(partitions, 1):
        size = make_volume(volume, files)
        run("sgdisk", f"--new={number}:{start}M:+{size}M", f"--typecode={number}:{kind}", card, **TOOLS)
        run("dd", f"if={volume}", f"of={card}", "bs=1M", f"seek={start}", "conv=notrunc,sparse")
        start += size
    os.unlink(volume)


def write_text(path, text):
    with open(path, "w") as file:
        file.write(text)
    return path


def make_systemd_card(build, folder):
    """Makes a card with the boot menu in the EFI system partition, and the systems in a second boot partition, as is
    usual for large ones. Newer versions of systemd-boot can't find that one, since the loader has no Disk I/O protocol."""
    menu = write_text(f"{folder}/loader.conf", "timeout 1\ndefault linux\n")
    entry = write_text(f"{folder}/linux.conf", "title Linux\nlinux /Image\ninitrd /ramdisk\ndevicetree /tree\n"
                                               f"options {ARGUMENTS}\n")
    program = f"{build}/kernel/loaders/systemd-bootaa64.efi"
    with open(program, "rb") as file:
        version = int(re.search(rb"systemd-boot (\d+)", file.read())[1])
    boot = {program: "EFI/BOOT/BOOTAA64.EFI", menu: "loader/loader.conf"}
    systems = {entry: "loader/entries/linux.conf", f"{folder}/Image": "Image", f"{folder}/ramdisk": "ramdisk",
               f"{folder}/reserving-tree": "tree"}
    make_boot_card(f"{folder}/systemd-boot.img",
                   [("ef00", boot), ("ea00", systems)] if version < 258 else [("ef00", boot | systems)])


def make_grub_card(build, folder):
    loaders, program = f"{build}/kernel/loaders", f"{folder}/grub.efi"
    menu = write_text(f"{folder}/grub.cfg", f"linux /Image {ARGUMENTS}\ninitrd /ramdisk\nboot\n")
    first = write_text(f"{folder}/first.cfg", "search --file /grub/grub.cfg --set=root\nset prefix=($root)/grub\n"
                                              "configfile $prefix/grub.cfg\n")
    run(f"{loaders}/grub-mkimage", "-d", f"{loaders}/arm64-efi", "-O", "arm64-efi", "-p", "/grub", "-c", first,
        "-o", program, "normal", "linux", "configfile", "search", "part_gpt", "fat")
    make_boot_card(f"{folder}/grub.img", [
        ("ef00", {program: "EFI/BOOT/BOOTAA64.EFI", menu: "grub/grub.cfg", f"{folder}/Image": "Image",
                  f"{folder}/ramdisk": "ramdisk"})])


def prepare(build, folder):
    os.makedirs(folder, exist_ok=True)
    with open(f"{build}/kernel/Image", "rb") as file:
        kernel = file.read()
    make_ramdisk(build, folder)
    make_tree(folder)
    key = make_key(folder)
    make_fit(folder, kernel)
    board_with_key(build, folder, key)
    for name, data in (("Image", kernel), ("legacy", legacy_image(kernel, LOAD, b"Linux"))):
        with open(f"{folder}/{name}", "wb") as file:
            file.write(data)
    shutil.copy(f"{build}/kernel/newest-Image", folder)
    for name, packed in (("fastboot", "Image"), ("fastboot-gzip", "kernel.gz")):
        with open(f"{folder}/{name}.img", "wb") as file:
            file.write(fastboot_image(folder, packed))
    root = make_root(folder)
    make_card(folder)
    make_systemd_card(build, folder)
    make_grub_card(build, folder)
    make_nand(build, folder)
    shutil.rmtree(root)
    make_served_folder(folder)
    with open(f"{folder}/fit", "rb") as file:
        fit = bytearray(file.read())
    fit[len(fit) // 4] ^= 1  # inside the kernel
    with open(f"{folder}/damaged", "wb") as file:
        file.write(fit)


def ways(folder):
    ramdisk = f"{RAMDISK:x}:{os.path.getsize(f'{folder}/ramdisk'):x}"
    apart, screen = [("ramdisk", RAMDISK), ("tree", TREE)], [("ramdisk", RAMDISK), ("screen-tree", TREE)]
    kernel, ramdisk_size = os.path.getsize(f"{folder}/newest-Image"), os.path.getsize(f"{folder}/ramdisk")
    board = ["--dtb", f"{folder}/board.dtb"]
    return {
        "card": (None, [], "--sd", f"{folder}/card.img"),
        "nand": (None, [], "--nand", f"{folder}/nand.img"),
        "stick": (None, [], "--usb-stick", f"{folder}/card.img"),
        "emmc-menu": ("run bootcmd\n1", [], "--emmc", f"{folder}/card.img"),
        "network": (None, [], "--tftp", f"{folder}/served"),
        "booti": (f"booti {KERNEL:x} {ramdisk} {TREE:x}", [("Image", KERNEL), *screen]),
        "booti-gzip": (f"booti {KERNEL:x} {ramdisk} {TREE:x}", [("kernel.gz", KERNEL), *apart]),
        "bootefi": (f"fdt addr {TREE:x}\nfdt resize 1000\nfdt chosen {RAMDISK:x} {ramdisk_size:x}\n"
                    f"bootefi {KERNEL:x}:{kernel:x} {TREE:x}", [("newest-Image", KERNEL), *apart]),
        **{loader: (None, [], "--sd", f"{folder}/{loader}.img") for loader in LOADERS},
        "bootm-legacy": (f"bootm {KERNEL:x} {ramdisk} {TREE:x}", [("legacy", KERNEL), *apart]),
        **{name: (f"setenv bootargs\nbootm {KERNEL:x}", [(f"{name}.img", KERNEL)]) for name in ("fastboot", "fastboot-gzip")},
        # With these settings, the loader uses the tree and the ramdisk where they are in the image. It has to move the
        # tree all the same if Linux couldn't use it there.
        "bootm-fit": (f"setenv fdt_high ffffffffffffffff\nsetenv initrd_high ffffffffffffffff\nbootm {KERNEL:x}",
                      [("fit", KERNEL)], *board),
        "bootm-damaged": (f"bootm {KERNEL:x}", [("damaged", KERNEL)], *board),
    }


def check_log(way, console, log, arguments):
    if way == "systemd-boot":
        arguments = f"initrd=\\ramdisk {arguments}"
    for expected in (f"cmdline: {arguments}\n", "model: Q-Tarn test machine", "version: 2023.10-vexor-r3.1-vsk1",
                     "init is done"):
        assert expected in log, f"{way}: the kernel did not print {expected!r}\n{console}\n{log[-3000:]}"
    if way in ("bootefi", "systemd-boot"):  # these kernels go on calling the firmware
        assert re.search("efi: EFI v2.100? by Das Q-Tarn", log) and "Registered efivars operations" in log, log
        screen = r"screen: [1-9]\d+ bytes drawn, 0 changed; [1-9]\d+ MiB of memory filled, 0 words changed\n"
        assert re.search(screen, log), f"{way}: {log[-3000:]}"
    memory = int(re.search(r"memory: (\d+) MiB", log)[1])
    assert 400 < memory < 512, f"{memory} MiB of 512"


def main():
    parser = argparse.ArgumentParser(description=__doc__.split("\n")[0])
    parser.add_argument("--build", default="build")
    parser.add_argument("--show", action="store_true", help="print what the loader and the kernel print")
    parser.add_argument("way", nargs="?", help="only this way of booting, as scripts/boot-kernel lists them (default with --show: card)")
    options = parser.parse_args()
    folder = f"{options.build}/kernel/test"
    prepare(options.build, folder)
    every = ways(folder)
    if options.way and options.way not in every:
        parser.error(f"there is no way \"{options.way}\"; scripts/boot-kernel --help lists them")
    chosen = [options.way] if options.way else ["card"] if options.show else list(every)
    for way in chosen:
        command, files, *more = every[way]
        entered, console = hand_over(options.build, folder, way, command, files, *more)
        if options.show:
            print(console, flush=True)
        log = ""
        if way == "bootm-damaged":
            assert not entered, "a damaged kernel was started"
            assert "Failed to verify required signature 'key-test'" in console or "Bad hash value" in console, console
        else:
            assert entered, f"{way}: no kernel was started" + ("" if options.show else f"\n{console}")
            check_memory(folder, way)
            arguments = ARGUMENTS + " quiet" if way == "emmc-menu" else ARGUMENTS
            if way in LOADERS:
                assert "Booting /efi\\boot\\bootaa64.efi" in console, console
            elif way != "bootefi":  # with bootefi, the kernel has moved itself already
                check_hand_over(folder, way, arguments)
            if way == "card":
                check_instructions(folder, way)
            # GRUB passes on the board's own tree, whose devices the emulator lacks.
            if way in EMULATED or (options.way and way != "grub"):
                log = go_on(folder, way)
            os.unlink(f"{folder}/{way}/ram.bin")
        if options.show:
            print(log)
        if log:
            check_log(way, console, log, arguments)
        print(f"{way}: ok")


if __name__ == "__main__":
    signal.signal(signal.SIGINT, signal.SIG_DFL)  # Ctrl-C ends it without a traceback
    sys.exit(main())
