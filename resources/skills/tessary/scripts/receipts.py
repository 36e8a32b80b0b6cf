"""Files that outlive a kill: each is there as a whole or not at all."""

import base64
import json
import mimetypes
import os
import re
import time

from service import Failure

# Virus scanners of Windows look into a file that has just been written, and nobody may replace it then.
PAUSES = (0.05, 0.1, 0.2, 0.4, 0.8)


def replace(draft: str, path: str) -> None:
    for pause in PAUSES:
        try:
            os.replace(draft, path)
            return
        except PermissionError:
            time.sleep(pause)
    os.replace(draft, path)


def keep(path: str, content: bytes) -> None:
    """Returns when the content is on the disk."""
    draft = path + ".part"
    try:
        with open(os.open(draft, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), "wb") as file:
            file.write(content)
            file.flush()
            os.fsync(file.fileno())
        replace(draft, path)
    except OSError as error:
        if os.path.exists(draft):
            os.remove(draft)
        raise Failure(f"{path} can't be written: {error.strerror}.") from error
    if os.name == "posix":
        folder = os.open(os.path.dirname(path) or ".", os.O_RDONLY)
        try:
            os.fsync(folder)
        finally:
            os.close(folder)


def write(path: str, receipt: dict) -> None:
    keep(path, json.dumps(receipt).encode())


def read(path: str) -> dict:
    with open(path, "rb") as file:
        return json.loads(file.read())


def media_address(reference: str) -> str:
    """A reference as the service takes it: what lies on this machine travels along."""
    # A drive of Windows is no scheme.
    if re.match(r"[A-Za-z][A-Za-z0-9+.-]+:", reference):
        return reference
    kind = mimetypes.guess_type(reference)[0] or "application/octet-stream"
    with open(reference, "rb") as file:
        return f"data:{kind};base64,{base64.b64encode(file.read()).decode()}"
