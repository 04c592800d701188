#!/usr/bin/env python3
"""Packs an installation of the client for the system's installer.

    make_package.py [--strip] ROOT FILE [VERSION]

ROOT is what `cmake --install` has filled. Another version than the one that was built is written into the
programs and the bundles, so that the next release needs no build of its own to be tested. Stripped, the
package has half the size, and crash reports of its programs name no functions.
"""
import argparse
import hashlib
import os
import pathlib
import plistlib
import re
import shutil
import subprocess
import sys
import tempfile

IDENTIFIER = "com.quorvane.mirrowan.macos"
APP = "Applications/Quorvane Vayl.app"
CONTENT = [APP, "Library/LaunchDaemons"]
SIGNATURES = "var/db/platform/code_signatures"
STAMP, STAMP_SIZE = b"product-version:", 64  # src/libs/system/product/version.h


def with_version(path, content, version):
    if path.name == "Info.plist":
        description = plistlib.loads(content)
        for key in ("CFBundleShortVersionString", "CFBundleVersion"):
            description[key] = version
        return plistlib.dumps(description, sort_keys=False)
    stamp = content.find(STAMP)
    if stamp < 0:
        return content
    return content[:stamp] + (STAMP + version.encode()).ljust(STAMP_SIZE, b"\0") + content[stamp + STAMP_SIZE:]


def stripped(content):
    if not content.startswith(b"\x7fELF"):
        return content
    with tempfile.NamedTemporaryFile() as program:
        program.write(content)
        program.flush()
        subprocess.run(["llvm-strip-19", program.name], check=True)
        return pathlib.Path(program.name).read_bytes()


def pack(root, version, folder, strips):
    """A signature belongs to a program's content, so each is carried over to the changed one."""
    payload = folder / "Payload"
    signatures = payload / SIGNATURES
    signatures.mkdir(parents=True)
    for content in CONTENT:
        for source in sorted((root / content).rglob("*")):
            if not source.is_file():
                continue
            before = source.read_bytes()
            after = with_version(source, stripped(before) if strips else before, version)
            target = payload / source.relative_to(root)
            target.parent.mkdir(parents=True, exist_ok=True)
            target.write_bytes(after)
            shutil.copymode(source, target)
            signature = root / SIGNATURES / hashlib.sha256(before).hexdigest()
            if signature.exists():
                shutil.copy(signature, signatures / hashlib.sha256(after).hexdigest())
    (folder / "Scripts").mkdir()
    for script in ("preinstall", "postinstall", "settle"):
        shutil.copy(pathlib.Path(__file__).with_name(script), folder / "Scripts")


def main(root, file, version, strips):
    if not version:
        version = plistlib.loads((root / APP / "Contents/Info.plist").read_bytes())["CFBundleShortVersionString"]
    if not re.fullmatch(r"\d+(\.\d+)*", version) or len(version) > 40:
        sys.exit(f"{version} is no version")
    with tempfile.TemporaryDirectory(dir=os.path.dirname(os.path.abspath(file))) as folder:
        pack(root, version, pathlib.Path(folder), strips)
        with open(file, "wb") as package:
            package.write(f"package {IDENTIFIER} {version}\n".encode())
            package.flush()
            subprocess.run(["tar", "--create", "--zstd", "--owner=0", "--group=0", "--directory", folder,
                            "Payload", "Scripts"], stdout=package, check=True)


if __name__ == "__main__":
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument("--strip", action="store_true")
    parser.add_argument("root", type=pathlib.Path)
    parser.add_argument("file")
    parser.add_argument("version", nargs="?")
    given = parser.parse_args()
    main(given.root, given.file, given.version, given.strip)
