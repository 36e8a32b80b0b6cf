import { createHash } from 'node:crypto';
import { imageSize } from 'image-size';
import type { ClipboardHistory } from '#main/workspace';

type Capture =
  | { type: 'text'; text: string }
  | { type: 'image'; format: string; data: Uint8Array; width: number; height: number };

/** A text or picture as plugins read it. `capturedAt` is in ISO 8601. */
export type ClipboardHistoryEntry = Capture & { capturedAt: string };

const KIB = 1024;
const MIB = 1024 * KIB;
const CLIPBOARD_HISTORY_RETENTION_MS = 30 * 24 * 60 * 60 * 1000;
const CLIPBOARD_HISTORY_MAX_TEXT_BYTES = 100 * KIB;
const CLIPBOARD_HISTORY_MAX_IMAGE_BYTES = 50 * MIB;
const MAX_CLIPBOARD_IMAGE_PIXELS = 64_000_000;
const CLIPBOARD_HISTORY_MAX_ENTRIES = 500;
const CLIPBOARD_HISTORY_MAX_BYTES = 256 * MIB;
/** One answer to a plugin: a longer one would hold up the whole application. */
const MAX_ANSWER_BYTES = 64 * MIB;

const FORMATS = new Set(['png', 'jpg', 'gif', 'webp', 'avif', 'heic', 'bmp', 'tiff']);

interface Entry {
  capture: Capture;
  signature: string;
  size: number;
  capturedAt: number;
}

/** The picture in a file, in the format that it has; nothing for anything else. */
function readImage(data: Uint8Array): Capture | undefined {
  try {
    const { type = '', width, height } = imageSize(data);
    const isUsable =
      FORMATS.has(type) && width > 0 && height > 0 && width * height <= MAX_CLIPBOARD_IMAGE_PIXELS;
    return isUsable
      ? { type: 'image', format: type === 'jpg' ? 'jpeg' : type, data, width, height }
      : undefined;
  } catch {
    return undefined;
  }
}

function signatureFor(capture: Capture): string {
  const hash = createHash('sha256').update(capture.type);
  if (capture.type === 'text') hash.update(capture.text);
  else hash.update(capture.format).update(capture.data);
  return hash.digest('hex');
}

/**
 * The texts and pictures lately pasted into prompts, and the texts copied by plugins. They are gone
 * when the application ends.
 */
export interface PluginClipboardHistory extends ClipboardHistory {
  /** The newest first. */
  getHistory(): ClipboardHistoryEntry[];
}

export function createClipboardHistory(now: () => number = Date.now): PluginClipboardHistory {
  let entries: Entry[] = [];
  /** Also of what was not kept: only what comes twice in a row is the same capture. */
  let lastSignature: string | undefined;

  function prune(): void {
    const oldest = now() - CLIPBOARD_HISTORY_RETENTION_MS;
    let bytes = 0;
    entries = entries.filter(({ capturedAt, size }, index) => {
      bytes += size;
      return (
        capturedAt >= oldest &&
        index < CLIPBOARD_HISTORY_MAX_ENTRIES &&
        bytes <= CLIPBOARD_HISTORY_MAX_BYTES
      );
    });
  }

  function add(capture: Capture, size: number, limit: number): void {
    const signature = size <= limit ? signatureFor(capture) : undefined;
    const isRepeated = signature !== undefined && signature === lastSignature;
    lastSignature = signature;
    const [newest] = entries;
    if (isRepeated && newest?.signature === signature) newest.capturedAt = now();
    else if (signature && size > 0)
      entries.unshift({ capture, signature, size, capturedAt: now() });
    prune();
  }

  const addText = (text: string) =>
    add({ type: 'text', text }, Buffer.byteLength(text), CLIPBOARD_HISTORY_MAX_TEXT_BYTES);

  return {
    recordText: addText,

    recordPastedClipboardFiles(files) {
      for (const { name, mimeType = '', data: given, recordHistory } of files) {
        const data = new Uint8Array(given);
        if (recordHistory && mimeType.toLowerCase() === 'text/plain') {
          addText(new TextDecoder().decode(data));
          continue;
        }
        const image = isImageFile(name, mimeType) ? readImage(data) : undefined;
        if (image) add(image, data.byteLength, CLIPBOARD_HISTORY_MAX_IMAGE_BYTES);
      }
    },

    getHistory() {
      prune();
      let bytes = 0;
      return entries.flatMap(({ capture, size, capturedAt }) => {
        bytes += size;
        const entry = { ...capture, capturedAt: new Date(capturedAt).toISOString() };
        return bytes <= MAX_ANSWER_BYTES ? entry : [];
      });
    },
  };
}

const isImageFile = (name: string | undefined, mimeType: string) =>
  /^image\//i.test(mimeType) || /\.(?:avif|bmp|gif|heic|jpe?g|png|tiff?|webp)$/i.test(name ?? '');
