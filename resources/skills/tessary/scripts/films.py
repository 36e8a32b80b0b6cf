"""Films: ordered, waited for, and what they have cost."""

import argparse
import re
import time
import uuid

import receipts
import service
from service import Failure, Refused

MODEL = "MiniMax-H3"
LONGEST_PAUSE = 5
BEGINNING = re.compile(rb"....ftyp|\x1aE\xdf\xa3", re.DOTALL)
OVER = ("completed", "failed", "cancelled")


def run(args: list, prompt) -> dict:
    parser = argparse.ArgumentParser(prog="video")
    commands = parser.add_subparsers(dest="command", required=True)
    generate = commands.add_parser("generate")
    generate.add_argument("--out", required=True)
    generate.add_argument("--seconds", type=int, required=True)
    generate.add_argument("--resolution", required=True)
    generate.add_argument("--ratio", required=True)
    for kind in ("image", "video", "audio"):
        generate.add_argument(f"--{kind}", dest=f"{kind}s", action="append", default=[])
    wait = commands.add_parser("wait")
    wait.add_argument("task")
    wait.add_argument("--out", required=True)
    for name in ("status", "billing"):
        commands.add_parser(name).add_argument("task")
    options = parser.parse_args(args)
    if options.command == "generate":
        return order(options, prompt)
    if options.command == "wait":
        return fetch(options.task, options)
    if options.command == "status":
        return state_of(options.task)
    return {"orders": [service.look_up(f"/orders/{options.task}")]}


def state_of(task: str) -> dict:
    film = service.look_up(f"/videos/{task}")
    return {"task_id": task, "status": film.get("status", "unknown")}


def order(options, prompt: str) -> dict:
    path = options.out + ".task.json"
    task = uuid.uuid4().hex
    body = {
        "model": MODEL,
        "prompt": prompt,
        "seconds": options.seconds,
        "resolution": options.resolution,
        "ratio": options.ratio,
    }
    for kind in ("images", "videos", "audios"):
        references = getattr(options, kind)
        if references:
            body[kind] = [receipts.media_address(reference) for reference in references]
    receipt = receipt_of(task, options)
    receipts.write(path, {**receipt, "submission_state": "submitted", "status": "unknown"})
    try:
        film = service.order("/videos", body, task, f"/videos/{task}")
    except Refused:
        receipts.write(path, {**receipt, "submission_state": "refused", "status": "failed"})
        raise
    # The service may have a name of its own for it.
    return fetch(str(film.get("id", task)), options)


def receipt_of(task: str, options) -> dict:
    return {
        "kind": "video",
        "model": MODEL,
        "count": 1,
        "out": options.out,
        "task_id": task,
    }


def fetch(task: str, options) -> dict:
    """Waits for a film that was ordered. One that takes too long can be fetched later."""
    receipt = receipt_of(task, options)
    path = options.out + ".task.json"
    until = time.monotonic() + service.PATIENCE
    pause = 0.2
    status = None
    while True:
        state = state_of(task)
        if state["status"] != status:
            status = state["status"]
            receipts.write(path, {**receipt, "submission_state": "accepted", "status": status})
        if status in OVER or time.monotonic() > until:
            break
        time.sleep(pause)
        pause = min(pause * 1.5, LONGEST_PAUSE)
    if status == "completed":
        film = service.ask(f"/videos/{task}/content")
        if not BEGINNING.match(film):
            raise Failure("The service answered with something that is no film.")
        receipts.keep(options.out, film)
        return {**state, "file": options.out}
    if status in OVER:
        raise Failure(f"The film was not made: {status}.")
    return state
