/*
 * Lets a plugin stand in as the provider of a speech protocol. Registering checks the protocol,
 * its present owner and the roles, then puts an adapter into the contributions. When a job reaches
 * that adapter, it is sent to the plugin through `run.ask`, and the answer goes through
 * `parseSpeechAdapterReply` before the caller gets it. The contributions are the only state, so
 * who owns a protocol is looked up there both when registering and when unregistering.
 */
import {
  type Contributions,
  SPEECH_HTTP_PARSE,
  type SpeechAdapterReply,
  type SpeechHttpCall,
} from '#main/contributions';
import {
  BUILTIN_SPEECH_PROTOCOLS,
  SPEECH_PROTOCOL_PATTERN,
  SPEECH_ROLES,
  type SpeechRole,
} from '#shared/speech';
import { record, trimmed } from '#shared/values';
import { apiError, invalid } from './api-error.ts';
import { shortText } from './arguments.ts';
import type { Handlers } from './handler.ts';

const isSpeechRole = (value: unknown): value is SpeechRole =>
  SPEECH_ROLES.some((role) => role === value);
const silent = (what: string) =>
  apiError('PROVIDER_ERROR', `speech adapter returned empty ${what}`);

function readHttpCall(given: unknown): SpeechHttpCall {
  // Only `url` and `parse` are checked; the spread keeps the other fields as the plugin gave them.
  // A blank url is refused, but one with spaces around it goes on untrimmed, because `trimmed`
  // serves here only as a test.
  const call = record(given);
  if (!call || !trimmed(call.url)) throw invalid('speech adapter http call is invalid');
  const parse = SPEECH_HTTP_PARSE.find((name) => name === call.parse);
  if (!parse) throw invalid('speech adapter http parse is invalid');
  return { ...call, url: String(call.url), parse };
}

function parseSpeechAdapterReply(given: unknown): SpeechAdapterReply {
  const reply = record(given);
  if (!reply) throw invalid('speech adapter reply is invalid');
  switch (reply.kind) {
    case 'text': {
      const text = trimmed(reply.text);
      if (!text) throw silent('text');
      return { kind: 'text', text };
    }
    case 'audio': {
      const data = trimmed(reply.data);
      if (!data) throw silent('audio');
      const mimeType = trimmed(reply.mimeType) ?? 'application/octet-stream';
      return { kind: 'audio', mimeType, data };
    }
    case 'http':
      return { kind: 'http', call: readHttpCall(reply.call) };
    default:
      throw invalid('speech adapter reply kind is invalid');
  }
}

/** Ways to speak with speech providers that the application does not know by itself. */
export function createSpeechHandlers({
  contributions,
}: {
  contributions: Contributions;
}): Handlers<'speech'> {
  const ownerOf = (protocol: string) => contributions.find('speechAdapters', protocol)?.pluginId;

  return {
    'speech.registerAdapter'({ run, audit }, given) {
      const { protocol: givenProtocol, label, roles: givenRoles } = record(given) ?? {};
      const protocol = trimmed(givenProtocol) ?? '';
      if (!SPEECH_PROTOCOL_PATTERN.test(protocol)) throw invalid('speech protocol is invalid');
      if (Object.hasOwn(BUILTIN_SPEECH_PROTOCOLS, protocol)) {
        throw apiError('CONFLICT', 'speech protocol is reserved');
      }
      // A free protocol counts as the caller's own, so a plugin can register again what it already
      // holds, and only another plugin's id leads to the conflict.
      if ((ownerOf(protocol) ?? run.id) !== run.id) {
        throw apiError('CONFLICT', `speech protocol in use: ${protocol}`);
      }
      // The set drops repeated roles and the filter drops unknown ones. Anything but an array
      // becomes an empty list, which is refused like a list without a known role.
      const wanted = new Set<unknown>(Array.isArray(givenRoles) ? givenRoles : []);
      const roles = [...wanted].filter(isSpeechRole);
      if (roles.length === 0) throw invalid('speech roles are required');
      contributions.add('speechAdapters', run, {
        pluginId: run.id,
        protocol,
        label: trimmed(shortText(label)) ?? protocol,
        roles,
        // `protocol` and `role` stand after the spread, so they win over fields of the same name
        // in the job.
        handle: async (role, job) =>
          parseSpeechAdapterReply(await run.ask('speech.handle', { ...job, protocol, role })),
      });
      audit({ ok: true, protocol });
      return { ok: true };
    },

    'speech.unregisterAdapter'({ run }, given) {
      const protocol = trimmed(given) ?? '';
      // A protocol that is free or belongs to another plugin stays as it is, and the answer is
      // still ok.
      if (ownerOf(protocol) === run.id) contributions.remove('speechAdapters', protocol);
      return { ok: true };
    },
  };
}
