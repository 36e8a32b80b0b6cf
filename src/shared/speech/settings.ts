/*
 * Turns an unknown value into speech settings, or throws at the first fault.
 * `validateSpeechSettings` picks the roles that are set and hands their values to
 * `parseSpeechBinding`, which reads the fields through the small helpers in a fixed order. The
 * helpers receive the full field name, such as "speech.synthesize.voice", so that the message says
 * where the fault lies. The result is a new object with trimmed texts and without unknown members.
 */
import { CodedError } from '#shared/errors';
import { record } from '#shared/values';
import { SPEECH_PROTOCOL_PATTERN, SPEECH_ROLES, type SpeechRole } from './protocols.ts';

/** The model that does one of the two jobs, and how its endpoint is spoken to. */
export interface SpeechBinding {
  providerId: string;
  modelId: string;
  protocol: string;
  voice?: string;
  format?: string;
  /** Below the provider's address, or a whole address of the same origin. */
  path?: string;
  /** Further members of the request. */
  extra?: Record<string, string>;
}

export type SpeechSettings = Partial<Record<SpeechRole, SpeechBinding>>;

const MAX_PROVIDER_ID = 128;
const MAX_MODEL_ID = 256;
const MAX_PROTOCOL = 64;
const MAX_VOICE = 64;
const MAX_FORMAT = 32;
const MAX_PATH = 256;
const MAX_EXTRA_KEYS = 16;
const MAX_EXTRA_VALUE = 256;
/**
 * A letter and up to 63 further characters, so 64 at most; "_a" and "1" are refused.
 */
const EXTRA_KEY = /^[A-Za-z][A-Za-z\d._-]{0,63}$/;

const invalid = (message: string) => new CodedError('INVALID_ARGUMENT', message);

function limited(text: string, field: string, max: number): string {
  if (text.length > max) throw invalid(`${field} is too long`);
  return text;
}

/**
 * Anything but a string counts as blank, so the number 5 is refused as required, not as a wrong
 * type.
 */
function asTrimmed(value: unknown, field: string, max: number): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (text === '') throw invalid(`${field} is required`);
  return limited(text, field, max);
}

/**
 * Blank text becomes undefined, so an emptied field equals one left out.
 */
function asOptionalString(value: unknown, field: string, max: number): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string') throw invalid(`${field} must be a string`);
  return limited(value.trim(), field, max) || undefined;
}

function parseExtra(value: unknown, field: string): Record<string, string> | undefined {
  if (value === undefined || value === null) return undefined;
  const extra = record(value);
  if (!extra) throw invalid(`${field} must be an object`);
  const entries = Object.entries(extra);
  // Counted before a key or value is looked at, so 17 bad keys are reported as too many.
  if (entries.length > MAX_EXTRA_KEYS) throw invalid(`${field} has too many keys`);
  return Object.fromEntries(
    entries.map(([key, text]) => {
      if (!EXTRA_KEY.test(key)) throw invalid(`${field} key is invalid`);
      return [key, asTrimmed(text, `${field}.${key}`, MAX_EXTRA_VALUE)];
    }),
  );
}

/** The binding without blanks. Fails with "INVALID_ARGUMENT" and the first thing that is wrong. */
export function parseSpeechBinding(value: unknown, role: SpeechRole): SpeechBinding {
  const name = `speech.${role}`;
  const binding = record(value);
  if (!binding) throw invalid(`${name} must be an object`);
  // The order of reading decides which message is thrown when several fields are wrong. The
  // provider and the model come last, inside the returned object.
  const protocol = asTrimmed(binding.protocol, `${name}.protocol`, MAX_PROTOCOL);
  if (!SPEECH_PROTOCOL_PATTERN.test(protocol)) throw invalid(`${name}.protocol is invalid`);
  const extra = parseExtra(binding.extra, `${name}.extra`);
  const voice = asOptionalString(binding.voice, `${name}.voice`, MAX_VOICE);
  const format = asOptionalString(binding.format, `${name}.format`, MAX_FORMAT);
  const path = asOptionalString(binding.path, `${name}.path`, MAX_PATH);
  // An empty `extra` is truthy and stays as {}, while a blank voice is undefined by now and gets
  // no member.
  return {
    providerId: asTrimmed(binding.providerId, `${name}.providerId`, MAX_PROVIDER_ID),
    modelId: asTrimmed(binding.modelId, `${name}.modelId`, MAX_MODEL_ID),
    protocol,
    ...(voice && { voice }),
    ...(format && { format }),
    ...(path && { path }),
    ...(extra && { extra }),
  };
}

/** Both bindings; nothing when neither is set. Fails like `parseSpeechBinding`. */
export function validateSpeechSettings(value: unknown): SpeechSettings | undefined {
  if (value === undefined || value === null) return undefined;
  const settings = record(value);
  if (!settings) throw invalid('speech must be an object');
  // {} counts as set, and then fails for its missing protocol.
  const roles = SPEECH_ROLES.filter(
    (role) => settings[role] !== undefined && settings[role] !== null,
  );
  if (roles.length === 0) return undefined;
  return Object.fromEntries(roles.map((role) => [role, parseSpeechBinding(settings[role], role)]));
}
