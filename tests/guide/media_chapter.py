"""Writing to the board's media."""
import gzip
import shutil

from reader import PROMPT, kernel
from start_chapter import system


def switch_on_with_stick(reader, files, *options):
    """Switches the board on with a stick like a new one, whose files are on the first partition."""
    reader.make_disk("stick.img", files, partition=1)
    reader.switch_on("--usb-stick", "stick.img", *options)


def a_system_onto_the_emmc(reader):
    image = b"system" * 300_000
    reader.make_disk("emmc.img", {})
    switch_on_with_stick(reader, {"system.img.gz": gzip.compress(image)}, "--emmc", "emmc.img")
    reader.at_prompt()
    reader.board.type("poweroff")
    reader.board.talk.until(None)
    assert reader.read("emmc.img").startswith(image)


def a_file_onto_the_emmc(reader):
    reader.make_disk("card.img", system("old"))
    reader.compute("tune2fs -O metadata_csum /dev/sdX2\n" + reader.in_text("tune2fs"))
    shutil.copy(reader.file("card.img"), reader.file("emmc.img"))
    switch_on_with_stick(reader, {"Image": kernel("new")}, "--emmc", "emmc.img")
    reader.at_prompt()
    reader.board.type("boot")
    assert reader.started_system()[0] == "new"


def a_system_into_nand_flash(reader):
    reader.write("Image", kernel("flash"))
    reader.compute("mkdir -p system/boot/extlinux\ncp /host/Image system/boot\n"
                   "printf 'label linux\\nkernel /boot/Image\\n' >system/boot/extlinux/extlinux.conf\n")
    reader.at_computer()
    reader.compute("cp system.ubifs /host\n")
    switch_on_with_stick(reader, {"system.ubifs": reader.read("system.ubifs")}, "--nand", "nand.img")
    reader.at_prompt()
    assert "Saving Environment to UBI... " in reader.type("saveenv")
    reader.switch_on("--sd", "card.img", "--nand", "nand.img")
    reader.board.type(reader.in_text("run bootcmd"))
    assert reader.started_system()[0] == "flash"
    reader.switch_on("--nand", "nand.img", left_alone=True)
    assert reader.started_system()[0] == "flash"


def try_a_new_loader(reader):
    image = reader.read(f"{reader.build}/q-tarn.bin")
    switch_on_with_stick(reader, {"q-tarn.bin": image.replace(b"VEXOR> ", b"TRIAL> ")})
    first, last = reader.next_block("").splitlines()
    reader.type(first)
    reader.board.type(last + "\r")  # the additional key stops the countdown
    reader.board.talk.until("TRIAL> ")
    reader.board.type("reset\r")
    reader.board.talk.until(PROMPT)


JOBS = {
    "A system onto the eMMC": a_system_onto_the_emmc,
    "A file onto a card or the eMMC": a_file_onto_the_emmc,
    "A system into NAND flash": a_system_into_nand_flash,
    "Try a new loader": try_a_new_loader,
}
