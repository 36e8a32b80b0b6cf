/** Sends texts in their order, many small ones together and a long one in pieces. */
export interface ChunkedSender {
  /** The text of one message, in JSON. */
  post(message: string): void;
  /** Drops what has not been sent. */
  clear(): void;
}

/**
 * Each sending costs, so small messages travel together; but not all of them, or the first would
 * wait for the last. Long texts cost more than their length, so they are cut; and after some pieces
 * others get their turn. A patient sender waits after each text, and then sends all that has come:
 * `wait` tells when the last one was taken in. Runs in the main process and, as source text, in pages.
 */
export function createChunkedSender(
  write: (piece: string) => void,
  wait: (next: () => void) => void,
  isPatient = false,
): ChunkedSender {
  const TOGETHER = (isPatient ? 2048 : 32) * 1024;
  const PIECE = 256 * 1024;
  const TURN = 2 * 1024 * 1024;
  let messages: string[] = [];
  /** How many of them are in `text` already. */
  let taken = 0;
  let text = '';
  let sent = 0;
  let isBusy = false;
  let isWaiting = false;
  let unsent = 0;

  /** Begins the next text. False when there is none. */
  const take = () => {
    if (taken === messages.length) {
      messages = [];
      taken = 0;
      text = '';
      sent = 0;
      return false;
    }
    const first = taken;
    unsent = 0;
    for (let length = 0; taken < messages.length && length < TOGETHER; taken += 1) {
      length += messages[taken]?.length ?? 0;
    }
    text = `[${messages.slice(first, taken).join(',')}]`;
    sent = 0;
    return true;
  };
  const endOfPiece = () => {
    const end = sent + PIECE;
    if (end >= text.length) return text.length;
    const code = text.charCodeAt(end - 1);
    // Half a character would not arrive.
    return code >= 0xd800 && code < 0xdc00 ? end - 1 : end;
  };
  const next = () => {
    isWaiting = false;
    for (let length = 0; length < TURN; ) {
      if (sent === text.length && !take()) {
        isBusy = false;
        return;
      }
      const end = endOfPiece();
      write((end === text.length ? '=' : '+') + text.slice(sent, end));
      length += end - sent;
      sent = end;
      if (isPatient && sent === text.length) break;
    }
    isWaiting = true;
    wait(next);
  };
  return {
    post(message) {
      messages.push(message);
      unsent += message.length;
      if (!isBusy) {
        isBusy = true;
        queueMicrotask(next);
      } else if (unsent > TOGETHER && !isWaiting && !isPatient) next();
    },
    clear() {
      messages = [];
      taken = 0;
      text = '';
      sent = 0;
    },
  };
}

/** Puts the pieces together again. `receive` gets the text of a list of messages. */
export function createChunkReader(receive: (messages: string) => void): (piece: string) => void {
  let parts: string[] = [];
  return (piece) => {
    parts.push(piece.slice(1));
    if (piece.startsWith('+')) return;
    const text = parts.length > 1 ? parts.join('') : (parts[0] ?? '');
    parts = [];
    receive(text);
  };
}
