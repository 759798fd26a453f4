"""Starting systems."""
from reader import kernel

ARGUMENTS = "root=/dev/mmcblk0p2 rootwait rw"


def system(name, menu=b"label linux\n  kernel /boot/Image\n"):
    return {"boot/Image": kernel(name), "boot/extlinux/extlinux.conf": menu}


def from_an_sd_card(reader):
    reader.compute("echo 2048,,c | sfdisk /dev/sdX\nmkfs.vfat /dev/sdX1\n")  # like a new card
    reader.at_computer()
    reader.write("Image", kernel("linux"))
    reader.write("extlinux.conf", reader.next_block("text").encode())
    reader.compute("mount /dev/sdX2 /mnt\nmkdir -p /mnt/boot/extlinux\ncp /host/Image /mnt/boot\n"
                   "cp /host/extlinux.conf /mnt/boot/extlinux\numount /mnt\n")
    reader.switch_on("--sd", "card.img", left_alone=True)
    assert reader.started_system() == ("linux", ARGUMENTS)


def from_a_usb_stick(reader):
    for name in ("stick", "card", "emmc"):
        reader.make_disk(f"{name}.img", system(name))
    media, stick = ("--emmc", "emmc.img", "--boot-from", "emmc", "--sd", "card.img"), ("--usb-stick", "stick.img")
    reader.switch_on(*media, *stick)
    assert reader.start_at_prompt()[0] == "stick"
    reader.switch_on(*media)
    reader.at_prompt()
    for inserted, name in (([*media, *stick], "stick"), (media, "card"), (media[:4], "emmc")):
        reader.switch_on(*inserted, left_alone=True)
        assert reader.started_system()[0] == name


def from_the_network(reader):
    reader.write("tftp/Image", kernel("network"))
    reader.write("tftp/pxelinux.cfg/default", b"label linux\n  kernel Image\n")
    reader.switch_on("--tftp", "tftp")
    reader.board.type(reader.next_block("").strip().replace("192.168.1.5", "10.0.2.2"))
    assert reader.started_system()[0] == "network"


def the_board_does_not_start_my_card(reader):
    reader.make_disk("card.img", system("linux"))
    reader.compute("sgdisk --attributes=2:clear:2 /dev/sdX\n" + reader.in_text("sgdisk"))
    reader.switch_on("--sd", "card.img", "--boot-from", "emmc")
    shown, found, last = reader.next_block("").splitlines()
    assert reader.in_text("attrs:").split()[1] in reader.type(shown)
    assert "extlinux.conf" in reader.type(found)
    reader.board.type(last)
    assert reader.started_system()[0] == "linux"

    reader.compute("sgdisk --zap /dev/sdX\nprintf '2048,2048\\n4096\\n' | sfdisk --label dos /dev/sdX\n" +
                   reader.in_text("sfdisk"))
    reader.switch_on("--sd", "card.img", "--boot-from", "emmc")
    assert reader.in_text("Boot") in reader.type(shown)
    reader.switch_on("--sd", "card.img", left_alone=True)
    assert reader.started_system()[0] == "linux"


def choose_between_systems(reader):
    menu = reader.next_block("text").encode()
    old = {"boot/Image.old": kernel("old")}
    for files, answer, started in ((system("new", menu), "", ("new", ARGUMENTS)),
                                   (system("new", menu), "2\r", ("old", f"{ARGUMENTS} init=/bin/sh")),
                                   ({"boot/extlinux/extlinux.conf": menu}, "1\r", ("old", f"{ARGUMENTS} init=/bin/sh"))):
        reader.make_disk("card.img", files | old)
        reader.switch_on("--sd", "card.img", left_alone=True)
        reader.board.talk.until("Enter choice:")
        reader.board.type(answer, "")
        assert reader.started_system() == started
    reader.make_disk("card.img", system("linux", b"label linux\n  kernel /boot/Image\n  append rw ${extra}\n"))
    reader.switch_on("--sd", "card.img")
    reader.board.type(reader.in_text("setenv extra"))
    assert reader.started_system()[1] == "rw init=/bin/sh"


def a_distribution_with_uefi(reader):
    reader.write("program.efi", reader.read(f"{reader.build}/firmware/efi_applications/hello_world.efi"))
    reader.compute("sgdisk --new=1:0:0 --typecode=1:ef00 /dev/sdX\nmkfs.vfat /dev/sdX1\nmount /dev/sdX1 /mnt\n"
                   "mkdir -p /mnt/EFI/debian\ncp /host/program.efi /mnt/EFI/debian/shimaa64.efi\numount /mnt\n")
    reader.switch_on("--emmc", "card.img")
    assert "Hello, world!" not in reader.type("boot")
    assert "Hello, world!" in reader.at_prompt()


JOBS = {
    "From an SD card": from_an_sd_card,
    "From a USB stick, or from a card without the loader": from_a_usb_stick,
    "From the network": from_the_network,
    "The board doesn't start my card": the_board_does_not_start_my_card,
    "Choose between systems": choose_between_systems,
    "A distribution with UEFI": a_distribution_with_uefi,
}
