"""Starting systems."""
from reader import kernel


def install(reader, disk, name="linux"):
    """Puts a system on the second partition, whose menu is the next block."""
    with open(reader.file("Image"), "wb") as file:
        file.write(kernel(name))
    reader.write_file("extlinux.conf")
    reader.compute(f"mount {disk}2 /mnt\nmkdir -p /mnt/boot/extlinux\ncp /host/Image /mnt/boot\n"
                   "cp /host/extlinux.conf /mnt/boot/extlinux\numount /mnt\n")


def from_an_sd_card(reader):
    reader.at_computer()
    install(reader, "/dev/sdX")
    reader.switch_on("--sd", "card.img", left_alone=True)
    assert reader.started_system() == ("linux", "root=/dev/mmcblk0p2 rw")


JOBS = {
    "From an SD card": from_an_sd_card,
}
