"""What is said to the service."""

import http.client
import json
import os
import time
import urllib.error
import urllib.request

PATIENCE = float(os.environ.get("TESSARY_TIMEOUT", "600"))
"""How long an answer, or a film, is waited for, in seconds."""

PAUSES = (0.2, 0.5, 1, 3, 10, 20)
"""Between questions that get no answer: a computer that wakes is back in the network within them."""

MAY_BE_PAID = (
    "Nobody can tell yet whether the service got this order. It may be paid for. "
    "Ask again by its receipt; do not order it anew without the user's word."
)
NEVER_ARRIVED = "The service never got this order, and nothing was paid for it."


class Failure(Exception):
    """Something that the agent is told in these words."""


class Unreachable(Failure):
    """There was no answer, so nothing is known."""


class Refused(Failure):
    """The service said no."""

    def __init__(self, status: int, code: str, message: str):
        super().__init__(f"The service answered {status}: {message}")
        self.status = status
        self.code = code


class StaysHere(urllib.request.HTTPRedirectHandler):
    """The key is for this service, and for no other that it might name."""

    def redirect_request(self, *_):
        return None


opener = urllib.request.build_opener(StaysHere)


def refusal(error: urllib.error.HTTPError) -> Refused:
    try:
        told = json.loads(error.read(65536))["error"]
        return Refused(error.code, str(told.get("code")), str(told.get("message")))
    except (ValueError, KeyError, TypeError, AttributeError, OSError):
        return Refused(error.code, "", error.reason or "no reason given")


def ask(path: str, body=None, name: str = "", patience: float = PATIENCE) -> bytes:
    """Sends one request, once. With a body it is an order, by the given name."""
    headers = {"Authorization": "Bearer " + os.environ["TESSARY_API_KEY"]}
    data = None
    if body is not None:
        headers.update({"Content-Type": "application/json", "Idempotency-Key": name})
        data = json.dumps(body).encode()
    address = os.environ["TESSARY_BASE_URL"] + path
    request = urllib.request.Request(address, data=data, headers=headers)
    try:
        with opener.open(request, timeout=patience) as answer:
            return answer.read()
    except urllib.error.HTTPError as error:
        raise refusal(error) from error
    except (OSError, http.client.HTTPException) as error:
        raise Unreachable(f"The service did not answer: {error!r}.") from error


def fetch(address: str, most: int) -> bytes:
    """Gets a file from where the service has put it. The key is not for that place."""
    if not address.startswith(("https://", "http://")):
        raise Failure("The service named no address of the web.")
    try:
        with opener.open(address, timeout=PATIENCE) as answer:
            content = answer.read(most + 1)
    except (OSError, ValueError, http.client.HTTPException) as error:
        raise Unreachable(f"What was made can't be fetched from its address: {error!r}.") from error
    if len(content) > most:
        raise Failure("What was made is too large.")
    return content


def ask_json(path: str, **options) -> dict:
    try:
        answer = json.loads(ask(path, **options))
    except ValueError as error:
        raise Unreachable("The answer can't be read.") from error
    if isinstance(answer, dict):
        return answer
    raise Unreachable("The answer can't be read.")


def look_up(path: str) -> dict:
    """Asks what became of an order. That costs nothing, so it is tried several times."""
    for pause in (*PAUSES, None):
        try:
            return ask_json(path)
        except Refused as failure:
            is_missing = failure.status == 404
            if failure.status < 500 and not is_missing:
                raise
            # An order that is still on its way arrives within moments.
            is_last = pause is None or (is_missing and pause > 1)
            if is_last and failure.code == "order_not_found":
                raise Refused(failure.status, failure.code, NEVER_ARRIVED) from failure
            if is_last:
                raise Unreachable(f"{failure} {MAY_BE_PAID}") from failure
        except Unreachable as failure:
            if pause is None:
                raise Unreachable(f"{failure} {MAY_BE_PAID}") from failure
        time.sleep(pause)
    raise AssertionError


def order(path: str, body: dict, name: str, place: str) -> dict:
    """Sends an order. Without an answer, asks at its place what became of it."""
    try:
        return ask_json(path, body=body, name=name)
    except Refused as failure:
        if failure.status < 500:
            raise
    except Unreachable:
        pass
    return look_up(place)
