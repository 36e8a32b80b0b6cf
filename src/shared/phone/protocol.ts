/**
 * The messages between the application and its phone connector: one JSON object a line, on the
 * connector's standard input and output. The connector reaches the user's phone; the application
 * runs what comes from there.
 *
 * **A message names no sender, and the application does all that a message asks for.** So the
 * connector owes it this:
 *
 * - It passes on only what the person has written who scanned the code of this pairing, in their
 *   private chat with the connector. What others write to them, to a group or to the connector is
 *   dropped before it becomes a line here.
 * - A code serves one person, once. Who scans it later, or knows it from a picture, pairs nothing.
 * - Nothing of a pairing outlives the process. It ends when its standard input closes.
 * - Answers go to the chat of the message that they name, and to nobody else.
 */

/** A line, without its line feed. */
export const MAX_LINE_BYTES = 128 * 1024;

export const MAX_MESSAGE_BYTES = 16_000;

/** The folder that both sides put files into for the other, by the name of the variable. */
export const MEDIA_ROOT_VARIABLE = 'WEXA_PHONE_MEDIA_ROOT';

/** The files that may be sent, by their MIME type. */
export const PHONE_FILE_TYPES = {
  'image/png': { extension: 'png', maxBytes: 20 * 1024 ** 2 },
  'image/jpeg': { extension: 'jpg', maxBytes: 20 * 1024 ** 2 },
  'image/webp': { extension: 'webp', maxBytes: 20 * 1024 ** 2 },
  'video/mp4': { extension: 'mp4', maxBytes: 50 * 1024 ** 2 },
  /** A voice message. It always comes alone, and is never sent back. */
  'audio/silk': { extension: 'silk', maxBytes: 2 * 1024 ** 2 },
} as const;

export type PhoneFileType = keyof typeof PHONE_FILE_TYPES;

export const MAX_FILES = 10;
/** Of all files of a message, and of all that are sent back for one. */
export const MAX_TOTAL_BYTES = 100 * 1024 ** 2;

/** A whole file in the folder for media. */
export interface StagedFile {
  /**
   * The file's name there; that of one from the phone is "incoming-", 32 hex digits and the
   * extension.
   */
  file: string;
  mime: PhoneFileType;
  size: number;
  /** In lower-case hex digits. */
  sha256: string;
}

/** From the connector. */
export type PhoneConnectorEvent =
  /** The code to scan, as the data URL of a PNG. */
  | { type: 'qr'; qr: string }
  | { type: 'scanned' | 'connecting' }
  /** `media`: pictures and films can be sent. */
  | { type: 'online'; media?: boolean }
  | PhoneMessage
  /** The answer to a "media" command, by its `transfer`. */
  | { type: 'media_sent' | 'media_failed'; transfer: string }
  | { type: 'unavailable' | 'pairing_failed' | 'reply_failed' | 'protocol_error' };

export interface PhoneMessage {
  type: 'message';
  /** Up to 20 digits. */
  id: string;
  text: string;
  /** The message held something that can't be passed on. */
  unsupported: boolean;
  /** The files stay until "release_incoming"; until then, no other message brings any. */
  attachments?: StagedFile[];
}

/** To the connector. */
export type PhoneConnectorCommand =
  /** Offer a code. */
  | { type: 'pair' }
  /** Answer a message; `final` for the last time. */
  | { type: 'reply'; id: string; text: string; final: boolean }
  /** The files of this message are no longer needed. */
  | { type: 'release_incoming'; id: string }
  /** Send a file into the chat of a message. It is removed as soon as that is answered. */
  | ({ type: 'media'; id: string; transfer: string } & StagedFile);
