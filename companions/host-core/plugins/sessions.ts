/*
 * Lets plugins import chat sessions and later list, read, rename or delete them. Each imported
 * session has a row in plugin_sessions that ties its number to the plugin, a source and an
 * external id, and the other handlers reach a session through that row. Importing looks the triple
 * up first, so a repeated import answers with the session that is there already. Reading goes the
 * other way: the public session id gives the row in the session store, and its number together
 * with the plugin id gives the origin.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { ImportedMessage, PluginSession, PluginSessionMethods } from '#shared/host';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { filledText, id, optionalText } from '../server/params.ts';
import type { CreateSession } from '../sessions/create.ts';
import type { SessionRow, Sessions } from '../sessions/sessions.ts';
import type { Transcript } from '../sessions/transcript.ts';

export interface PluginSessionOptions {
  sessions: Sessions;
  transcript: Transcript;
  createSession: CreateSession;
}

interface Origin {
  session: number;
  source: string;
  externalId: string;
}

/**
 * Both the default and the largest limit for one page of messages.
 */
const PAGE_MESSAGES = 200;

/**
 * Times with an offset are turned into UTC text of one shape, so that comparing the texts compares
 * the moments: 2024-05-01T12:00:00+02:00 becomes 2024-05-01T10:00:00.000Z. The list handler sorts
 * updatedAt as text.
 */
const time = z.iso.datetime({ offset: true }).transform((text) => new Date(text).toISOString());

const message = z.object({
  role: z.enum(['user', 'assistant', 'tool']),
  content: z.string(),
  createdAt: time,
  toolName: z.string().optional(),
  toolCallId: z.string().optional(),
  toolStatus: z.enum(['success', 'error']).optional(),
  toolArgs: z.unknown().optional(),
  toolResult: z.unknown().optional(),
});

/**
 * One session as a plugin hands it over. The single import spreads this shape beside pluginId and
 * source; the batch takes an array of it under one source.
 */
const imported = z.object({
  title: filledText,
  externalId: z.string().min(1).max(1024),
  createdAt: time,
  updatedAt: time,
  messages: z.array(message),
  projectId: z.number().int().nullish(),
});

const caller = z.object({ pluginId: id });
const source = z.string().min(1).max(512);
const sessionOfCaller = caller.extend({ sessionId: id });

/**
 * The id and status come after the spread, and each message gets a fresh random id, so ids differ
 * even between messages with the same content.
 */
const asTranscript = (given: z.output<typeof message>): TranscriptMessage => ({
  ...given,
  id: randomUUID(),
  status: 'complete',
});

/**
 * Only tool messages carry the tool fields outwards; for the other roles they are dropped even
 * when stored. A tool message whose status is anything but "success", a missing one included, is
 * reported as "error".
 */
function asImported(stored: TranscriptMessage): ImportedMessage & { id: string } {
  const { id: messageId, role, content, createdAt } = stored;
  const { toolName, toolCallId, toolStatus, toolArgs, toolResult } = stored;
  if (role !== 'tool') return { id: messageId, role, content, createdAt };
  return {
    id: messageId,
    role,
    content,
    createdAt,
    toolName,
    toolCallId,
    toolArgs,
    toolResult,
    toolStatus: toolStatus === 'success' ? 'success' : 'error',
  };
}

/** The sessions that plugins have brought. Each plugin sees its own, and no others. */
export function createPluginSessions(
  { database }: Core,
  { sessions, transcript, createSession }: PluginSessionOptions,
): StoreHandlers<Exclude<keyof PluginSessionMethods, 'plugin.usage.listTurns'>> {
  const remember = database.prepare<[number, string, string, string]>(
    'INSERT INTO plugin_sessions (session, plugin_id, source, external_id) VALUES (?, ?, ?, ?)',
  );
  // Plucked, so it yields the bare session number, or undefined when this plugin has not brought
  // the pair of source and external id.
  const known = database
    .prepare<[string, string, string], number>(
      'SELECT session FROM plugin_sessions WHERE plugin_id = ? AND source = ? AND external_id = ?',
    )
    .pluck();
  const originsOf = database.prepare<[string], Origin>(
    'SELECT session, source, external_id AS externalId FROM plugin_sessions WHERE plugin_id = ?',
  );
  // Asks for the session and the plugin together, so the session of another plugin gives no row.
  // That is what keeps plugins apart in findOwn.
  const originOf = database.prepare<[number, string], Origin>(`
    SELECT session, source, external_id AS externalId FROM plugin_sessions
    WHERE session = ? AND plugin_id = ?`);
  const projectPath = database
    .prepare<[number], string>('SELECT path FROM projects WHERE id = ?')
    .pluck();

  // Joins the stored session with its origin. The projectId key is left out altogether when the
  // session has no project, and otherwise turned into a number.
  const describe = (session: SessionRow, origin: Origin): PluginSession => ({
    sessionId: session.id,
    title: session.title,
    source: origin.source,
    externalId: origin.externalId,
    ...(session.projectId && { projectId: Number(session.projectId) }),
    messageCount: session.messageCount,
    createdAt: session.createdAt,
    updatedAt: session.updatedAt,
  });

  // Undefined both for an unknown session and for one that belongs elsewhere, so callers cannot
  // tell the two apart.
  const findOwn = (pluginId: string, sessionId: string) => {
    const session = sessions.find(sessionId);
    const origin = session && originOf.get(session.number, pluginId);
    return origin && { session, origin };
  };
  // For the handlers that need the session to exist; deletion uses findOwn directly because a
  // missing session is an ordinary answer there.
  const own = (pluginId: string, sessionId: string) => {
    const found = findOwn(pluginId, sessionId);
    if (found) return found;
    throw new CodedError('SESSION_NOT_FOUND', `session ${sessionId} is unknown`);
  };

  // Imports one session, or returns the known one untouched: titles and messages given on a second
  // import are not applied. For a new one the session is created first, since its number is needed
  // by both the origin row and the transcript.
  function take(pluginId: string, from: string, given: z.output<typeof imported>) {
    const { externalId, messages, projectId, ...fields } = given;
    const number = known.get(pluginId, from, externalId);
    const existing = number === undefined ? undefined : sessions.byNumber(number);
    if (existing) return { imported: false, sessionId: existing.id };

    // Null and undefined both mean no project. An id that was given must lead to a stored path,
    // and this is checked before createSession, so an unknown project creates no session.
    const folder = projectId == null ? undefined : projectPath.get(projectId);
    if (projectId != null && folder === undefined) {
      throw new CodedError('NOT_FOUND', `project ${projectId} is unknown`);
    }
    const session = createSession({ ...fields, projectPath: folder });
    remember.run(session.number, pluginId, from, externalId);
    transcript.rewrite(session.number, 0, messages.map(asTranscript), fields.updatedAt);
    return { imported: true, sessionId: session.id };
  }

  return {
    'plugin.session.import': accept(
      caller.extend({ source, ...imported.shape }),
      ({ pluginId, source: from, ...session }) => take(pluginId, from, session),
    ),
    'plugin.session.importBatch': accept(
      caller.extend({ source, sessions: z.array(imported) }),
      ({ pluginId, source: from, sessions: given }) => {
        // The sessions are taken one after the other, so an external id that occurs twice in a
        // batch is created once; the second finds the origin row of the first and returns the same
        // sessionId with imported false.
        const taken = given.map((session) => ({
          externalId: session.externalId,
          ...take(pluginId, from, session),
        }));
        // The count covers the new sessions only, while the list answers for all: three given with
        // one already known make imported 2 and three results.
        return { imported: taken.filter((one) => one.imported).length, sessions: taken };
      },
    ),

    'plugin.session.list': accept(
      caller.extend({ source: optionalText }),
      ({ pluginId, source: from }) => ({
        sessions: originsOf
          .all(pluginId)
          .filter((origin) => from === undefined || origin.source === from)
          .flatMap((origin) => {
            // An origin whose session is no longer found is skipped instead of failing the list.
            // What remains is sorted with the latest update first.
            const session = sessions.byNumber(origin.session);
            return session ? [describe(session, origin)] : [];
          })
          .sort((left, right) => right.updatedAt.localeCompare(left.updatedAt)),
      }),
    ),
    'plugin.session.get': accept(sessionOfCaller, ({ pluginId, sessionId }) => {
      const { session, origin } = own(pluginId, sessionId);
      return { session: describe(session, origin) };
    }),
    'plugin.session.listMessages': accept(
      sessionOfCaller.extend({
        cursor: z.string().regex(/^\d+$/).optional(),
        limit: z.number().int().min(1).max(PAGE_MESSAGES).default(PAGE_MESSAGES),
      }),
      ({ pluginId, sessionId, cursor = '0', limit }) => {
        const { session } = own(pluginId, sessionId);
        // The cursor is the index of the first message wanted. One beyond the end is pulled back
        // to messageCount, which gives an empty page without a nextCursor.
        const from = Math.min(Number(cursor), session.messageCount);
        let to = Math.min(from + limit, session.messageCount);
        let page = transcript.read(session.number, from, to);
        // A page with long messages keeps its last ones: the first are wanted here.
        while (page.start > from && to > from + 1) {
          // Halves the range until the page starts at from. With from 0 and to 200, a page that
          // starts at 120 leads to a second read of 0 to 100, then 0 to 50 if needed. It stops at
          // a single message, so every page moves forward.
          to = from + Math.ceil((to - from) / 2);
          page = transcript.read(session.number, from, to);
        }
        // The next page begins at the shortened end, so nothing is skipped. Of 450 short messages,
        // the pages are 0 to 200, 200 to 400 and 400 to 450, the last without a cursor.
        return {
          messages: page.messages.map(asImported),
          ...(to < session.messageCount && { nextCursor: String(to) }),
        };
      },
    ),

    'plugin.session.rename': accept(
      sessionOfCaller.extend({ title: filledText }),
      ({ pluginId, sessionId, title }) => {
        sessions.change(own(pluginId, sessionId).session.number, { title });
        return { updated: true };
      },
    ),
    'plugin.session.delete': accept(sessionOfCaller, ({ pluginId, sessionId }) => {
      const found = findOwn(pluginId, sessionId);
      if (!found) return { deleted: false };
      // Comes before the removal, so that an error thrown here leaves the session in place.
      sessions.requireIdle(found.session);
      sessions.remove(found.session.number);
      return { deleted: true };
    }),
  };
}
