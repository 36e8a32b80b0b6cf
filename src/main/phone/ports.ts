/*
 * Builds the ports through which the phone link reaches the rest of the application, mostly as
 * thin calls to its internal requests. Nothing is kept between calls here: the locale is looked up
 * for each text, and the host for each list of projects. A new session is announced once it
 * exists, and a prompt first has to pass the test for a waiting plan. Failures are not caught, so
 * they reach the caller, and the link chooses from them what the phone is told.
 */
import type { Backends, InvokeInternal, MainEvents } from '#main/core';
import type { Logger } from '#main/log';
import type { PrepareTranscriber } from '#main/voice';
import { CodedError, messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';
import { createPhoneCompact } from './commands/compact.ts';
import { createPhoneModelPort } from './commands/models.ts';
import { isPlanWaiting, readPhoneSession } from './commands/session.ts';
import { type ConnectorProgram, startPhoneTransport } from './connector/transport.ts';
import { promptWithIncoming } from './files/incoming.ts';
import { readPhoneMedia } from './files/outgoing.ts';
import type { PhoneConnectionPorts } from './link/ports.ts';
import { decodePhoneVoice } from './voice/decode.ts';

export interface PhoneConnectionOptions {
  /** Decodes voice messages in a thread of its own. */
  voiceThread: string;
  /** The program that reaches the phone; nothing where there is none. */
  connector: ConnectorProgram | undefined;
  dataDir: string;
  backends: Pick<Backends, 'host'>;
  logger: Pick<Logger, 'app'>;
  events: Pick<MainEvents, 'agent' | 'turns' | 'plans' | 'sessions'>;
  invoke: InvokeInternal;
  assertChatAccount(): Promise<() => void>;
  prepareTranscriber: PrepareTranscriber;
  /** The language of the interface, as a locale tag. */
  getLocale(): string;
}

/** Ties the phone link to the application, whose requests it uses like the window does. */
export function createPhonePorts(options: PhoneConnectionOptions): PhoneConnectionPorts {
  const { connector, dataDir, backends, logger, invoke, prepareTranscriber } = options;
  // Shared with the model and compact ports, so that a change they report goes out as the same
  // session event that `createSession` emits.
  const backend = { invoke, changed: () => options.events.sessions.emit({ reason: 'phone' }) };
  const text: PhoneConnectionPorts['text'] = (...args) =>
    textsIn(resolveLocale(options.getLocale())).text(...args);

  return {
    authorize: options.assertChatAccount,
    text,
    models: createPhoneModelPort(backend),
    compact: createPhoneCompact(backend),
    readMedia: (sessionId, media) => readPhoneMedia(dataDir, sessionId, media),

    async projects() {
      const { projects } = await backends.host().call('projects.list');
      // A project without a path is dropped, since pairings and tasks find theirs by comparing
      // paths. One without a name goes by its path: { path: '/a', name: '' } becomes { path: '/a',
      // name: '/a' }.
      return projects
        .filter(({ path }) => path)
        .map(({ path, name }) => ({ path, name: name || path }));
    },

    async connect(on) {
      // The method is async, so this arrives as a rejection, which `Pairing.start` turns into the
      // failure 'unavailable'.
      if (!connector) throw new Error('Connector unavailable');
      const warn = (message: string, error: unknown) =>
        logger.app('runtime', 'warn', message, { data: messageOf(error) });
      return startPhoneTransport({ program: connector, warn, ...on });
    },

    async createSession(projectPath) {
      const { session } = await invoke('sessionCreate', {
        title: text('phone.title'),
        mode: 'agent',
        permissionMode: 'ask',
        projectPath,
      });
      // Comes after the request has succeeded, so a session that could not be created is not
      // announced.
      backend.changed();
      return session.id;
    },

    async prompt({ sessionId, projectPath, content, files, assertWanted }) {
      const context = { sessionId, projectPath, guard: assertWanted };
      // `PhoneTask` knows this code: the phone reads the 'approval' reply, and the task ends
      // without an error in the state.
      if (isPlanWaiting(await readPhoneSession(invoke, context))) {
        throw new CodedError('PLAN_WAITING', 'A plan waits at the desktop');
      }
      const keep = { dataDir, sessionId, files, assertWanted };
      const { turnId } = await promptWithIncoming(keep, (attachments) =>
        invoke('agentPrompt', {
          sessionId,
          content,
          // The agent always asks, whatever the session was allowed at the desktop: nobody there
          // may see what comes.
          permissionMode: 'ask',
          ...(attachments.length > 0 && { attachments }),
        }),
      );
      // Until this id arrives, `PhoneTask` holds the session's events back, and then drops those
      // that name another turn.
      return turnId;
    },

    async abort(sessionId, turnId) {
      await invoke('agentAbort', { sessionId, turnId });
    },

    async transcribeVoice({ bytes }, signal) {
      // Prepared before the voice is decoded: when this fails, no decoding is begun. One signal
      // goes to all three steps, so a stop can reach whichever is running.
      const transcribe = await prepareTranscriber(signal);
      return transcribe(await decodePhoneVoice(options.voiceThread, bytes, signal), signal);
    },
  };
}
