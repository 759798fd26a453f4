"""Making boards, and systems that boards accept."""
import re

from reader import CARD_SIZE, kernel, read_guide


def start_with_tree(reader):
    reader.at_computer()
    reader.compute("cp board.dtb /host\n")
    reader.switch_on("--dtb", "board.dtb")


def the_device_tree(reader):
    reader.compute("rm -rf my-board\n")  # left by another section
    start_with_tree(reader)


def clocks(reader):
    reader.copy_board()
    start_with_tree(reader)


def the_package(reader):
    reader.copy_board()
    reader.compute("fiptool create --tos-fw README.md --nt-fw GUIDE.md fip.bin\n")
    reader.at_computer()
    reader.compute("mkdir /host/parts\nfiptool unpack --out /host/parts fip.bin\n")
    reader.switch_on("--image", "parts/nt-fw.bin", "--dtb", "parts/hw-config.bin")


def device_by_device(reader):
    media = []
    for option in "--sd", "--emmc", "--usb-stick":
        media += option, f"medium{option}"
        with open(reader.file(media[-1]), "wb") as file:
            file.truncate(CARD_SIZE)
    reader.switch_on(*media, "--spi-nand", "nand.img")
    for command in re.findall(r"\| `([^`]*)` \|$", reader.text, re.MULTILINE):
        reader.type(command)


def start_only_signed_systems(reader):
    def make_system(name, commands):
        reader.write("Image", kernel(name))
        reader.compute(f"cp /host/Image .\n{commands}cp board.dtb /host\ncp system.itb /host/{name}.itb\n")

    def start(image):
        reader.make_disk("card.img", {"boot/system.itb": image})
        reader.switch_on("--sd", "card.img", "--dtb", "board.dtb", "--image", loader, left_alone=True)

    reader.copy_board()
    reader.at_computer()
    loader = reader.loader_with_defaults()
    make = reader.next_block("sh")
    make_system("signed", make)
    image = reader.read("signed.itb")
    start(image)
    assert reader.started_system() == ("signed", "root=/dev/mmcblk0p2 rw")
    start(image.replace(b"root=/dev/mmcblk0p2", b"root=/dev/mmcblk0p3"))
    reader.board.talk.until("Bad Data Hash")
    start(image.replace(b"kernel_noload", b"kernel\0noload"))
    reader.board.talk.until("Failed to verify required signature 'key-system'")
    hashed = 'hash { algo = "sha256"; };'
    reader.compute(make.replace(hashed, ""), succeeds=False)  # without hashes, the contents aren't signed

    loader = reader.loader_with_defaults()
    second_key = read_guide()["Install only your own updates"].blocks[0][1]
    reader.compute(second_key[:second_key.index("scripts/make-update")])
    for name in "old", "new":
        make_system(name, make.replace(hashed, f"{hashed} {reader.in_text('signature {')}"))
        reader.compute(f"mkdir -p system/boot\ncp /host/{name}.itb system/boot/system.itb\n"
                       f"mke2fs -q -t ext4 -d system {name}.img 16M\n")
    reader.compute("""scripts/make-update --key my.key package update.itb system=new.img
sgdisk --zap-all --new=2:0:+32M --new=3:0:+32M /dev/sdX
dd if=old.img of=/dev/sdX3
mkfs.vfat /dev/sdX2
mount /dev/sdX2 /mnt
cp update.itb /mnt
umount /mnt
""")
    reader.switch_on("--emmc", "card.img", "--dtb", "board.dtb", "--image", loader, left_alone=True)
    assert reader.started_system()[0] == "new"


JOBS = {
    "Make a device tree": the_device_tree,
    "Tell the loader how to reach the clocks": clocks,
    "Put both into the firmware's package": the_package,
    "Device by device": device_by_device,
    "Start only signed systems": start_only_signed_systems,
}
