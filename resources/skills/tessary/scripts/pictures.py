"""Pictures: ordered, fetched again, and what they have cost."""

import argparse
import base64
import os
import re
import uuid
from concurrent.futures import ThreadPoolExecutor

import receipts
import service
from service import Failure, Refused

LANES = 2
LARGEST = 16 * 1024 * 1024
BEGINNING = re.compile(rb"\x89PNG\r\n\x1a\n|\xff\xd8\xff|RIFF....WEBP", re.DOTALL)


def run(args: list, prompt) -> dict:
    parser = argparse.ArgumentParser(prog="image")
    commands = parser.add_subparsers(dest="command", required=True)
    generate = commands.add_parser("generate")
    generate.add_argument("--out", required=True)
    generate.add_argument("--n", type=int, default=1)
    generate.add_argument("--model", required=True)
    generate.add_argument("--ratio")
    generate.add_argument("--ref", action="append", default=[])
    for name in ("download", "billing"):
        commands.add_parser(name).add_argument("receipt")
    options = parser.parse_args(args)
    if options.command == "generate":
        return order_all(options, prompt)
    if options.command == "download":
        return fetch_all(options.receipt)
    return {"orders": [bill(path) for path in single_receipts(options.receipt)]}


def single_receipts(path: str) -> list:
    receipt = receipts.read(path)
    if receipt["kind"] == "image_batch":
        return [item["receipt"] for item in receipt["items"]]
    return [path]


def picture_in(answer: dict) -> bytes:
    """The picture, which some models only give the address of."""
    try:
        made = answer["data"][0]
        if made.get("b64_json"):
            picture = base64.b64decode(made["b64_json"], validate=True)
        else:
            picture = service.fetch(made["url"], LARGEST)
    except (KeyError, IndexError, TypeError, AttributeError, ValueError) as error:
        raise Failure("The service answered without a picture.") from error
    if not BEGINNING.match(picture):
        raise Failure("The service answered with something that is no picture.")
    return picture


def save(path: str, receipt: dict, answer: dict) -> dict:
    """Keeps the answer before the picture, as only the answer can't be had by other means."""
    receipts.write(path, {**receipt, "state": "completed", "response": answer})
    receipts.keep(receipt["out"], picture_in(answer))
    return {"file": receipt["out"], "receipt": path}


def each(paths: list, work) -> dict:
    """Does the same for several pictures. Some may fail while others are there."""

    def attempt(path: str):
        try:
            return work(path)
        except Failure as failure:
            return {"receipt": path, "message": str(failure)}

    with ThreadPoolExecutor(LANES) as lanes:
        done = list(lanes.map(attempt, paths))
    images = [result for result in done if "file" in result]
    failures = [result for result in done if "file" not in result]
    if not images:
        raise Failure("\n".join(dict.fromkeys(result["message"] for result in failures)))
    return {"images": images, **({"failures": failures} if failures else {})}


def order_all(options, prompt: str) -> dict:
    base = {"kind": "image", "model": options.model, "count": 1}
    name, extension = os.path.splitext(options.out)
    outs = [f"{name}-{number + 1}{extension}" for number in range(options.n)]
    if options.n == 1:
        outs = [options.out]
    paths = [out + ".request.json" for out in outs]
    for out, path in zip(outs, paths):
        request_id = uuid.uuid4().hex
        receipts.write(path, {**base, "out": out, "state": "prepared", "request_id": request_id})
    if options.n > 1:
        items = [{"receipt": path} for path in paths]
        batch = {"kind": "image_batch", "count": options.n, "out": options.out, "items": items}
        receipts.write(options.out + ".request.json", {**base, **batch, "state": "submitted"})

    body = {"model": options.model, "prompt": prompt, "n": 1}
    if options.ratio:
        body["ratio"] = options.ratio
    if options.ref:
        body["images"] = [receipts.media_address(reference) for reference in options.ref]

    def place_order(path: str) -> dict:
        receipt = {**receipts.read(path), "state": "submitted"}
        receipts.write(path, receipt)
        request_id = receipt["request_id"]
        try:
            answer = service.order(
                "/images/generations", body, request_id, f"/images/{request_id}"
            )
        except Refused:
            receipts.write(path, {**receipt, "state": "refused"})
            raise
        return save(path, receipt, answer)

    return each(paths, place_order)


def fetch_all(path: str) -> dict:
    """Gets what was ordered already. Never orders."""

    def fetch(single: str) -> dict:
        receipt = receipts.read(single)
        if receipt.get("response"):
            try:
                return save(single, receipt, receipt["response"])
            except Failure:
                # An address holds for some time only. The service gives another one.
                pass
        return save(single, receipt, service.look_up(f"/images/{receipt['request_id']}"))

    return each(single_receipts(path), fetch)


def bill(path: str) -> dict:
    return service.look_up(f"/orders/{receipts.read(path)['request_id']}")
