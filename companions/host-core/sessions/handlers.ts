/*
 * Answers the requests that read, create, change, fill and remove sessions. `accept` checks the
 * parameters before a handler body runs, and the body then looks up the session's row, whose
 * `number` most of the stores use in place of the public id. The handlers keep no state of their
 * own. Where one changes a row and sends it back, it reads the row again after the change. Where
 * one cuts or rewrites a stored transcript, `compactions.prune` comes last, since it goes by the
 * messages that are left.
 */
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { scratchFolder } from '#node/files';
import { isAnswer } from '#shared/chat';
import type { Core } from '../core.ts';
import type { Plans } from '../plans/plans.ts';
import type { Projects } from '../projects/projects.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import {
  count,
  filledText,
  id,
  limit,
  optionalText,
  permissionMode,
  sessionMode,
  thinkingLevel,
} from '../server/params.ts';
import type { Compactions } from './compactions.ts';
import { type CreateSession, planningStateOf } from './create.ts';
import { transcriptMessage } from './message.ts';
import type { PromptQueue } from './queue.ts';
import { cutPoint, type Revisions } from './revisions.ts';
import { inheritedFolders } from './scratch.ts';
import type { SentAhead } from './sent-ahead.ts';
import { type Sessions, sessionRecord } from './sessions.ts';
import type { Transcript } from './transcript.ts';
import type { WindowReader } from './window.ts';

/**
 * 'session.fork' is not among these: it awaits the copying of files, while a store handler has to
 * answer at once inside a shared transaction.
 */
export type SessionHandlers = StoreHandlers<
  | 'session.list'
  | 'session.get'
  | 'session.create'
  | 'session.delete'
  | 'session.rename'
  | 'session.moveProject'
  | 'session.configure'
  | 'session.getScratchPath'
  | 'session.getInheritedPaths'
  | 'session.sendAhead'
  | 'session.import'
  | 'session.appendMessage'
  | 'session.appendCompaction'
  | 'session.replaceMessages'
  | 'session.takeBackPrompt'
>;

export interface SessionDependencies {
  sessions: Sessions;
  transcript: Transcript;
  compactions: Compactions;
  revisions: Revisions;
  windows: WindowReader;
  projects: Projects;
  plans: Pick<Plans, 'requireNoneWaiting' | 'withDecision' | 'permitExecution'>;
  queue: Pick<PromptQueue, 'remove'>;
  createSession: CreateSession;
  sentAhead: SentAhead;
  /** Forgets what the user has allowed for the rest of the session. */
  forgetPermissions(sessionId: string): void;
  /** The user has chosen what the agent may do unasked, also if it is the same as before. */
  permissionModeChosen(sessionId: string): void;
}

/**
 * The protocol names a session `id` in some methods and `sessionId` in others; these two shapes
 * keep them apart.
 */
const named = z.object({ id });
const inSession = z.object({ sessionId: id });
/** All messages of a session, or the last of them. */
const allMessages = { messages: z.array(transcriptMessage), delivery: optionalText };

/**
 * For title, mode and permission mode, null reads as absent. For provider, model and thinking
 * level, null passes the check as a value of its own, so it reaches `sessions.change` as null and
 * not as undefined.
 */
const configuration = z.object({
  title: optionalText,
  mode: sessionMode.nullish().transform((mode) => mode ?? undefined),
  permissionMode: permissionMode.nullish().transform((mode) => mode ?? undefined),
  providerId: z.string().nullish(),
  modelId: z.string().nullish(),
  thinkingLevel: thinkingLevel.nullish(),
});

/**
 * A new session has nothing to clear, so here null becomes undefined for provider, model and
 * thinking level too, and `createSession` fills in its defaults.
 */
const newSession = configuration.extend({
  providerId: optionalText,
  modelId: optionalText,
  thinkingLevel: thinkingLevel.nullish().transform((level) => level ?? undefined),
  projectPath: optionalText,
  source: optionalText,
});

export function createSessionHandlers(
  { dataDir }: Core,
  {
    sessions,
    transcript,
    compactions,
    revisions,
    windows,
    projects,
    plans,
    queue,
    createSession,
    sentAhead,
    forgetPermissions,
    permissionModeChosen,
  }: SessionDependencies,
): SessionHandlers {
  return {
    'session.list': accept(z.object({ ids: z.array(z.string()).optional() }), ({ ids }) => ({
      sessions: sessions.list(ids).map(sessionRecord),
    })),

    'session.get': accept(
      named.extend({
        messageLimit: limit.optional(),
        messageBefore: count.optional(),
        messageAround: optionalText,
        contentLimit: limit.optional(),
      }),
      ({ id, ...request }) => {
        const session = sessions.find(id);
        return session ? { session: windows.read(session, request) } : {};
      },
    ),

    'session.create': accept(newSession, (session) => ({
      session: sessionRecord(createSession(session)),
    })),

    'session.delete': accept(named, ({ id }) => {
      // `find` lets an unknown id end in `ok: false`, so deleting a session twice is answered and
      // not refused.
      const session = sessions.find(id);
      if (session) sessions.remove(session.number);
      return { ok: session !== undefined };
    }),

    'session.rename': accept(named.extend({ title: filledText }), ({ id, title }) => {
      const session = sessions.find(id);
      if (session) sessions.change(session.number, { title });
      return { ok: session !== undefined };
    }),

    'session.moveProject': accept(
      inSession.extend({ projectPath: optionalText }),
      ({ sessionId, projectPath }) => {
        const session = sessions.get(sessionId);
        // Comes before `projects.ensure`, so that a refused move does not touch the projects
        // either.
        sessions.requireIdle(session);
        const project = projectPath ? projects.ensure(projectPath).id : null;
        sessions.change(session.number, { project });
        const moved = sessions.get(sessionId);
        // A leave for "sh build.sh" meant the file of the earlier project.
        if (moved.projectPath !== session.projectPath) forgetPermissions(sessionId);
        return { session: sessionRecord(moved) };
      },
    ),

    'session.configure': accept(configuration.extend({ id }), ({ id, mode, ...changes }) => {
      const session = sessions.get(id);
      // Set only when the mode really changes: from 'agent' to 'plan' it also carries the planning
      // state 'planning'. With the same mode or none it is false or undefined, and spreading that
      // below adds nothing, so a session that is already planning keeps its state.
      const planning = mode &&
        mode !== session.mode && { mode, planningState: planningStateOf(mode) };
      // Asked before anything is written, and only for a change of mode; a new title or model can
      // be set while a plan waits.
      if (planning) plans.requireNoneWaiting(session);
      sessions.change(session.number, { ...changes, ...planning });
      const { permissionMode } = changes;
      if (permissionMode) {
        plans.permitExecution(session, permissionMode);
        permissionModeChosen(id);
      }
      return { session: sessionRecord(sessions.get(id)) };
    }),

    'session.getScratchPath': accept(inSession, ({ sessionId }) => ({
      path: scratchFolder(dataDir, sessionId),
    })),

    'session.getInheritedPaths': accept(inSession, ({ sessionId }) => ({
      paths: inheritedFolders(dataDir, sessions, sessionId),
    })),

    'session.sendAhead': accept(
      z.object({ delivery: id, messages: z.array(transcriptMessage) }),
      ({ delivery, messages }) => {
        sentAhead.add(delivery, messages);
        return { ok: true };
      },
    ),

    'session.import': accept(
      z.object({
        session: newSession.extend({
          id,
          title: z.string(),
          createdAt: z.iso.datetime({ offset: true }).optional(),
          updatedAt: z.iso.datetime({ offset: true }).optional(),
        }),
        ...allMessages,
      }),
      ({ session: given, messages: last, delivery }) => {
        const messages = sentAhead.with(delivery, last);
        // A session that exists is left as it is, so a repeated import neither overwrites nor
        // doubles its messages.
        if (sessions.find(given.id)) return { imported: false };
        const session = createSession(given);
        transcript.rewrite(session.number, 0, messages, session.updatedAt);
        return { imported: true };
      },
    ),

    'session.appendMessage': accept(
      inSession.extend({
        message: transcriptMessage,
        turnId: optionalText,
        replace: z.boolean().optional(),
        queuedId: optionalText,
        inPlaceOf: cutPoint.optional(),
      }),
      ({ sessionId, message: given, turnId, replace, queuedId, inPlaceOf }) => {
        // `makeRoom` runs before the append because the new prompt takes the place of what it cuts
        // away. Both branches return the message to store, which may differ from the one given, so
        // the code below uses `message` throughout.
        const message = inPlaceOf
          ? revisions.makeRoom(sessions.get(sessionId), inPlaceOf, given)
          : plans.withDecision(given);
        transcript.append(sessionId, message, { turnId, replace });
        if (queuedId) queue.remove(queuedId);
        // Needs the prompt in the transcript, hence after the append.
        if (message.revisionRootId) revisions.promptStored(sessions.get(sessionId), message);
        // Only a caller that replaced a prompt gets the message back, as it was stored.
        return { ok: true, ...(inPlaceOf && { message }) };
      },
    ),

    'session.appendCompaction': accept(
      inSession.extend({ compaction: z.looseObject({ id: id.optional() }) }),
      ({ sessionId, compaction }) => ({
        compaction: compactions.add(sessions.get(sessionId).number, compaction),
      }),
    ),

    'session.replaceMessages': accept(
      inSession.extend(allMessages),
      ({ sessionId, messages: last, delivery }) => {
        const given = sentAhead.with(delivery, last);
        const { number } = sessions.get(sessionId);
        const stored = transcript.tail(number, 0);
        // The page does not have the replays of the messages that it sends back.
        const replays = new Map(stored.map(({ id, replay }) => [id, replay]));
        // Has to happen before the comparison below: without its replay, an unchanged message
        // would count as different and be written back without it.
        const messages = given.map((message) => {
          const replay = replays.get(message.id);
          return replay ? { ...message, replay } : message;
        });
        // Finds the first position that differs, so that the equal start is not written again.
        // With a, b, c stored, a, b, d gives 2 and writes only d. For a, b nothing differs, so
        // `from` becomes 2 and the empty rest drops c. For a, b, c, d the fourth meets undefined,
        // and only d is added.
        const same = messages.findIndex((message, at) => !isDeepStrictEqual(message, stored[at]));
        const from = same < 0 ? messages.length : same;
        transcript.rewrite(number, from, messages.slice(from));
        compactions.prune(number);
        return { ok: true };
      },
    ),

    'session.takeBackPrompt': accept(
      inSession.extend({ messageId: id }),
      ({ sessionId, messageId }) => {
        const { number } = sessions.get(sessionId);
        const position = transcript.position(number, messageId);
        // A prompt that is not stored counts as taken back, so the request can be repeated.
        if (position === undefined) return { takenBack: true };
        const [prompt, ...since] = transcript.tail(number, position);
        // The earlier answers to a prompt that was asked again are found through it alone.
        const isKept = prompt?.steering || prompt?.revisionRootId !== undefined;
        // An answer or a later prompt of the user builds on this one, so it has to stay.
        if (isKept || since.some((one) => isAnswer(one) || one.role === 'user')) {
          return { takenBack: false };
        }
        // Drops the prompt and all rows after it; the check above has made sure that no answer or
        // user message is among those.
        transcript.rewrite(number, position, []);
        compactions.prune(number);
        return { takenBack: true };
      },
    ),
  };
}
