#!/usr/bin/env python3
"""The build refuses code that would crash the loader far away from its cause.

Each case is compiled and linked into the image by the commands that made it. Cases with a reason must be refused with
it, the others accepted.
"""
import os
import shlex
import subprocess
import sys
import tempfile

FORMATS = '#include "common/console/log.h"\n#include "common/text/format.h"\nusing namespace tarn;\n'
CASES = {
    "nothing wrong": (None, "int offender() { return 1; }"),
    "format without its argument": ("format_wants_more_arguments", FORMATS + 'int offender() { return printf("%d"); }'),
    "argument without its format": ("format_wants_fewer_arguments", FORMATS + 'int offender() { return printf("%%", 1); }'),
    "long number in a short format": ("format_wants_another_type", FORMATS + 'int offender() { return printf("%u", 1ul); }'),
    "number as text": (
        "format_wants_another_type",
        FORMATS + 'int offender() { char text[9]; return snprintf(text, sizeof text, "%-*s", 3, 4); }'),
    "object in a message": (
        "format_wants_another_type",
        FORMATS + 'int offender() { struct { int i; } object{}; return log_err(LOGC_NONE, "%x", object); }'),
    "unknown conversion": ("format_has_an_unknown_conversion", FORMATS + 'int offender() { return printf("%y", 1); }'),
    "all conversions": (None, FORMATS + """int offender() {
           return printf("%-5d%#x%08llx%.*s%ls%pUl%c%hx%dE", 1, 2u, 3ull, 4, "text", u"text", "0123456789abcdef", 'c', 5, -1);
         }"""),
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
            if os.path.exists(elf):
                os.remove(elf)
            said = ""
            for step in (compile_, link, check):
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
