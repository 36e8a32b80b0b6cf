/** Sends texts in their order, many small ones together and a long one in pieces. */
export interface PieceSender {
  /** The text of one message, in JSON. */
  post(message: string): void;
  /** Drops what has not been sent. */
  clear(): void;
}

/**
 * It is the number of messages that costs, so all that one task has to say travels in one. Long
 * texts cost more than their length, so they are cut; and after some pieces others get their turn.
 * Runs in the main process and, as source text, in pages.
 */
export function createPieceSender(
  write: (piece: string) => void,
  wait: (next: () => void) => void,
): PieceSender {
  const PIECE = 256 * 1024;
  const PIECES_AT_A_TIME = 8;
  let messages: string[] = [];
  let text = '';
  let sent = 0;
  let isBusy = false;

  const endOfPiece = () => {
    const end = sent + PIECE;
    if (end >= text.length) return text.length;
    const code = text.charCodeAt(end - 1);
    // Half a character would not arrive.
    return code >= 0xd800 && code < 0xdc00 ? end - 1 : end;
  };
  const next = () => {
    for (let count = 0; count < PIECES_AT_A_TIME; count += 1) {
      if (sent === text.length) {
        text = messages.length ? `[${messages.join(',')}]` : '';
        sent = 0;
        messages = [];
        isBusy = text !== '';
        if (!isBusy) return;
      }
      const end = endOfPiece();
      write((end === text.length ? '=' : '+') + text.slice(sent, end));
      sent = end;
    }
    wait(next);
  };
  return {
    post(message) {
      messages.push(message);
      if (isBusy) return;
      isBusy = true;
      queueMicrotask(next);
    },
    clear() {
      messages = [];
      text = '';
      sent = 0;
    },
  };
}

/** Puts the pieces together again. `receive` gets the text of a list of messages. */
export function createPieceReader(receive: (messages: string) => void): (piece: string) => void {
  let parts: string[] = [];
  return (piece) => {
    parts.push(piece.slice(1));
    if (piece.startsWith('+')) return;
    const text = parts.length > 1 ? parts.join('') : (parts[0] ?? '');
    parts = [];
    receive(text);
  };
}
