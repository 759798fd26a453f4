"""Boards of one's own."""
from reader import kernel


def the_device_tree(reader):
    reader.at_computer()
    reader.compute("cp board.dtb /host")
    reader.switch_on("--dtb", "board.dtb")


def places_for_the_settings(reader):
    reader.switch_on("--nand", "nand.img")
    said = reader.at_prompt()
    assert "Saving Environment to UBI... " in said and "OK" in said, said


def start_only_signed_systems(reader):
    reader.at_computer()
    reader.compute("cp board.dtb /host")
    loader = reader.loader_with(reader.next_block("text").strip(' "\n'))
    with open(reader.file("Image"), "wb") as file:
        file.write(kernel("signed"))
    reader.compute("cp /host/Image build/vexor-board.dtb . && mv vexor-board.dtb linux.dtb")
    reader.at_computer()
    reader.compute("cp system.itb /host")

    def start(change=lambda image: image):
        with open(reader.file("system.itb"), "rb") as file:
            image = change(file.read())
        with open(reader.file("changed.itb"), "wb") as file:
            file.write(image)
        reader.compute("""sgdisk --clear --new=1:0:+1M --new=2:0:0 /dev/sdX
mkfs.ext4 -q -F /dev/sdX2
mount /dev/sdX2 /mnt
mkdir /mnt/boot
cp /host/changed.itb /mnt/boot/system.itb
umount /mnt
""")
        reader.switch_on("--sd", "card.img", "--dtb", "board.dtb", "--image", loader, left_alone=True)

    start()
    assert reader.started_system() == ("signed", "root=/dev/mmcblk0p2 rw")
    start(lambda image: image.replace(b"root=/dev/mmcblk0p2", b"root=/dev/mmcblk0p3"))
    reader.board.talk.until("Bad Data Hash")
    start(lambda image: image.replace(b"\x90\0\0\0", b"\x90\x10\0\0"))
    reader.board.talk.until("Failed to verify required signature 'key-system'")


JOBS = {
    "The device tree": the_device_tree,
    "Places for the settings": places_for_the_settings,
    "Start only signed systems": start_only_signed_systems,
}
