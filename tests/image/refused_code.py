#!/usr/bin/env python3
"""The build refuses code that would crash the loader far away from its cause.

Each case is compiled and linked into the image by the very commands that made it, and must be refused with its reason.
"""
import os
import shlex
import subprocess
import sys
import tempfile

CASES = {
    "nothing wrong": (None, "int offender() { return 1; }"),
    "static constructor": ("a static constructor", "int offender() { return 1; } int value = offender();"),
    "address that is not relative": (
        "relocations that the start-up code does not apply",
        """extern "C" int (*resolve())() { return nullptr; }
           extern "C" [[gnu::ifunc("resolve")]] int resolved();
           int (*volatile pointer)() = resolved;
           int offender() { return pointer(); }"""),
    "reserved register": ("overwrites the reserved register x18", 'int offender() { asm("mov x18, #1"); return 1; }'),
    "reserved register loaded": ("overwrites the reserved register x18",
                                 'int offender() { asm("ldp x17, x18, [sp]"); return 1; }'),
    "reserved register moved on": ("overwrites the reserved register x18",
                                   'int offender() { asm("str x0, [x18], #8"); return 1; }'),
    "run-time code that needs the loader": (
        "reaches outside its section",
        '''int used; [[gnu::section(".text.efi_runtime")]] int offender() { return ++used; }'''),
    "memory without the heap's header": ("takes memory from the C library",
                                         '#include <cstdlib>\nvoid *block;\nint offender() { block = malloc(1); return 1; }'),
}


def commands(folder, target):
    lines = subprocess.run(["ninja", "-C", folder, "-t", "commands", target], check=True, capture_output=True, text=True)
    return [shlex.split(part) for part in lines.stdout.splitlines()[-1].split(" && ")]


def with_output(command, name):
    at = command.index("-o") + 1
    return command[:at] + [name] + command[at + 1:]


def main(build):
    folder = f"{build}/firmware"
    steps = commands(folder, f"{build}/q-tarn.elf")
    link = next(step for step in steps if "-nostdlib" in step)
    check = next(step for step in steps if step[0].endswith("check_image"))
    compile_ = commands(folder, "CMakeFiles/q-tarn.dir/lib/random.cpp.obj")[-1]
    failures = 0
    with tempfile.TemporaryDirectory() as place:
        source, object_, elf = f"{place}/offender.cpp", f"{place}/offender.obj", f"{place}/image.elf"
        at = compile_.index("-MF") + 1
        compile_ = with_output(compile_[:at] + [f"{place}/dependencies"] + compile_[at + 1:], object_)[:-1] + [source]
        link = [word for word in with_output(link, elf) if not word.startswith("-Wl,-Map")]
        link += [object_, "-Wl,-u,_Z8offenderv"]
        with open(check[2]) as built, open(f"{place}/objects", "w") as objects:
            objects.write(f"{object_}\n{built.read()}")
        check = [check[0], elf, objects.name]
        for name, (reason, code) in CASES.items():
            with open(source, "w") as file:
                file.write(code)
            subprocess.run(compile_, cwd=folder, check=True)
            said = ""
            for step in (link, check):
                done = subprocess.run(step, cwd=folder, capture_output=True, text=True)
                said += done.stderr
                if done.returncode:
                    break
            refused = done.returncode != 0
            if refused != bool(reason) or (reason and (reason not in said or os.path.exists(elf))):
                failures += 1
                print(f"{name}: {'refused' if refused else 'accepted'}\n{said}")
    return failures


if __name__ == "__main__":
    sys.exit(main(os.path.abspath(sys.argv[1])))
