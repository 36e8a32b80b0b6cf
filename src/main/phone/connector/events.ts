/*
 * Turns one line of JSON into a typed event and throws on whatever doesn't fit. Each event is
 * built anew from checked fields, so additional fields of the line don't get through.
 */
import { MAX_MESSAGE_BYTES, type PhoneConnectorEvent } from '#shared/phone';
import { type JsonRecord, record } from '#shared/values';
import { parseIncomingFiles } from '../files/incoming.ts';

/**
 * Compared before the pattern runs, which keeps the text that the pattern has to scan short.
 */
const MAX_CODE_LENGTH = 128 * 1024;
const CODE = /^data:image\/png;base64,[A-Za-z0-9+/=]+$/;
/**
 * Checks length and characters but not where the dashes stand, so 36 zeros pass.
 */
const TRANSFER = /^[0-9a-f-]{36}$/;
export const MESSAGE_ID = /^\d{1,20}$/;

const invalid = () => new Error('Invalid connector event');

function readMessage(event: JsonRecord): PhoneConnectorEvent {
  // The defaults stand in for absent fields only: a text of null stays null and is refused below.
  const { id, text = '', unsupported = false, attachments } = event;
  const isWhole =
    typeof id === 'string' &&
    MESSAGE_ID.test(id) &&
    typeof text === 'string' &&
    typeof unsupported === 'boolean';
  if (!isWhole) throw invalid();
  // The limit counts bytes, not characters: 8001 times "ä" are 16002 bytes.
  if (Buffer.byteLength(text) > MAX_MESSAGE_BYTES) throw new Error('Invalid connector message');
  // Without attachments this is false, and spreading false adds no key to the event.
  const files = attachments !== undefined && { attachments: parseIncomingFiles(attachments) };
  return { type: 'message', id, text, unsupported, ...files };
}

/** A line of the connector. Fails unless it is one of the events. */
export function readConnectorEvent(line: string): PhoneConnectorEvent {
  // Broken JSON throws in the parser; a value that gives no record becomes an empty object and
  // ends in the default case.
  const event = record(JSON.parse(line)) ?? {};
  const { type, qr, transfer } = event;
  switch (type) {
    case 'qr':
      if (typeof qr !== 'string' || qr.length >= MAX_CODE_LENGTH || !CODE.test(qr)) throw invalid();
      return { type, qr };
    case 'message':
      return readMessage(event);
    case 'media_sent':
    case 'media_failed':
      if (typeof transfer !== 'string' || !TRANSFER.test(transfer)) throw invalid();
      return { type, transfer };
    case 'online':
      return { type, media: event.media === true };
    case 'scanned':
    case 'connecting':
    case 'unavailable':
    case 'pairing_failed':
    case 'reply_failed':
    case 'protocol_error':
      return { type };
    default:
      throw invalid();
  }
}
