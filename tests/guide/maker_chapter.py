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
    def start(change=lambda image: image):
        with open(reader.file("system.itb"), "rb") as file:
            files = {"boot/system.itb": change(file.read())}
        reader.make_disk("card.img", files)
        reader.switch_on("--sd", "card.img", "--dtb", "board.dtb", "--image", loader, left_alone=True)

    reader.copy_board()
    reader.at_computer()
    loader = reader.loader_with(reader.next_block("text").strip(' "\n'))
    with open(reader.file("Image"), "wb") as file:
        file.write(kernel("signed"))
    reader.compute("cp /host/Image .\ncp build/vexor-board.dtb linux.dtb\n")
    make = reader.next_block("sh")
    reader.compute(make + "cp board.dtb system.itb /host\n")
    start()
    assert reader.started_system() == ("signed", "root=/dev/mmcblk0p2 rw")
    start(lambda image: image.replace(b"root=/dev/mmcblk0p2", b"root=/dev/mmcblk0p3"))
    reader.board.talk.until("Bad Data Hash")
    start(lambda image: image.replace(b"\x90\0\0\0", b"\x90\x10\0\0"))
    reader.board.talk.until("Failed to verify required signature 'key-system'")

    # With the second key, which is for updates.
    reader.compute("""cat >>my-board/vexor-board.dts <<END
/ { signature { $(scripts/sign-image key my.key update sha256,rsa2048 'required = "image";') }; };
END
dtc -q -O dtb -o /host/board.dtb my-board/vexor-board.dts
""")
    start()
    reader.board.talk.until("Failed to verify required signature 'key-update'")
    hashed = 'hash { algo = "sha256"; };'
    reader.compute(make.replace(hashed, ""), succeeds=False)  # it would be signed, but could have any contents
    reader.compute(make.replace(hashed, hashed + ' signature { algo = "sha256,rsa2048"; };') + "cp system.itb /host\n")
    start()
    assert reader.started_system()[0] == "signed"


JOBS = {
    "Its device tree": the_device_tree,
    "Places for the settings": places_for_the_settings,
    "Start only signed systems": start_only_signed_systems,
}
