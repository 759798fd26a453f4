"""Updates of boards in the field."""
import os

MIB = 1 << 20


def make_pieces(reader):
    """Makes new files fip.bin and system.img, and returns their contents."""
    pieces = []
    for name in "fip.bin", "system.img":
        pieces.append(os.urandom(100000))
        reader.write(name, pieces[-1])
    reader.compute("cp /host/fip.bin /host/system.img .\n")
    return pieces


def has(reader, medium, place, content):
    with open(reader.file(medium), "rb") as file:
        file.seek(place)
        return file.read(len(content)) == content


def with_a_package(reader):
    def installed():
        return has(reader, "card.img.boot1", 0, firmware), has(reader, "card.img", 64 * MIB, system)

    def put(package):
        reader.compute(f"mount /dev/sdX2 /mnt\ncp {package} /mnt/update.itb\numount /mnt\n")

    firmware, system = make_pieces(reader)
    make = reader.next_block("sh")
    reader.compute(make + "cp update.itb /host\n")
    reader.write("damaged.itb", reader.read("update.itb").replace(system, system[:-1] + b"?"))
    reader.compute("sgdisk --clear --new=1:0:+1M --typecode=1:3de21764-95bd-54bd-a5c3-4abe786f38a8 --new=2:0:+16M "
                   "--new=3:64M:+1M /dev/sdX\nmkfs.vfat /dev/sdX2\n")
    reader.switch_on("--emmc", "card.img")
    reader.at_prompt()
    put("/host/damaged.itb")
    reader.switch_on("--emmc", "card.img")
    assert installed() == (False, False)
    put("update.itb")
    reader.switch_on("--emmc", "card.img", "--power-cut", "300", left_alone=True)
    reader.board.talk.until(None)
    assert installed() != (True, True)
    reader.switch_on("--emmc", "card.img")
    assert installed() == (True, True)
    assert "update.itb" not in reader.type("ls mmc 1:2")

    firmware, system = make_pieces(reader)
    reader.compute(make + "cp update.itb /host\n")
    reader.switch_on("--emmc", "card.img", "--tftp", ".")
    reader.type(reader.next_block("").strip().replace("192.168.1.5", "10.0.2.2"))
    assert installed() == (True, True)


def metadata_names_the_firmware(reader):
    """Whether the metadata has the GUIDs of partitions 4 and 5, by which the earlier boot stage finds the firmware."""
    with open(reader.file("card.img"), "rb") as card:
        card.seek(1024)
        entries = [card.read(128) for _ in range(5)]
        card.seek(512 * int.from_bytes(entries[1][32:40], "little"))
        metadata = card.read(120)
    return [metadata[72:88], metadata[96:112]] == [entry[16:32] for entry in entries[3:]]


def with_a_uefi_capsule(reader):
    def start(bank, *options, **how):
        reader.switch_on("--emmc", "card.img", "--dtb", "board.dtb", "--reg", f"0x460101c0={bank}", *options, **how)

    def start_with(capsule, bank):
        reader.compute(f"mount /dev/sdX1 /mnt\nmkdir -p /mnt/EFI/UpdateCapsule\n"
                       f"cp {capsule} /mnt/EFI/UpdateCapsule/update.cap\numount /mnt\n")
        start(bank, "--no-reboot", left_alone=True)
        reader.board.talk.until(None)
        start(1)
        return reader.type("fwu_mdata_read")

    make_pieces(reader)
    reader.copy_board()
    reader.at_computer()
    reader.compute("cp board.dtb /host\n")
    reader.at_computer()
    assert metadata_names_the_firmware(reader)
    start(0)
    reader.at_prompt()
    reader.at_computer()
    assert "active_index: 0x1" in start_with("update.cap", 0)
    assert reader.type("printenv dfu_alt_info").endswith("part 1 4\n")  # the next update goes to the other bank
    reader.compute("cmp -n 100000 fip.bin /dev/vda5\n")
    assert "bank_state[1]: 0xfc" in start_with("accept.cap", 1)


def install_only_your_own(reader):
    pieces = make_pieces(reader)
    reader.copy_board()
    reader.at_computer()
    reader.compute("cp board.dtb update.itb /host\n"
                   "scripts/make-update package /host/unsigned.itb firmware=fip.bin system=system.img\n")
    reader.switch_on("--dtb", "board.dtb", "--emmc", "card.img", "--tftp", ".")
    reader.type("dhcp; setenv dfu_alt_info 'firmware raw 0 0x2000 mmcpart 1;system raw 0x1000 0x1000'")
    reader.type("setenv updatefile unsigned.itb; dfu tftp mmc 1", succeeds=False)
    assert not has(reader, "card.img.boot1", 0, pieces[0])
    reader.type("setenv updatefile update.itb; dfu tftp mmc 1")
    assert has(reader, "card.img.boot1", 0, pieces[0])


JOBS = {
    "With a package": with_a_package,
    "With a UEFI capsule": with_a_uefi_capsule,
    "Install only your own updates": install_only_your_own,
}
