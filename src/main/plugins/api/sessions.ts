/*
 * Lets plugins import, read, change and delete sessions, create projects and list usage. A request
 * passes the run's limit, then the input checks, then permission and source where they apply, and
 * only then goes to the host through `ask`, which stamps it with the plugin's id. Handlers that
 * change sessions emit news after the host has confirmed the change, so listeners hear nothing of
 * refused or fruitless requests.
 */
import type { Backends, MainEvents } from '#main/core';
import type { HostClient, PluginSessionMethods } from '#shared/host';
import { resolvePluginLocalizedString } from '#shared/plugins';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { apiError, denied } from './api-error.ts';
import type { Handler, Handlers, HostCall } from './handler.ts';
import { createRunLimit } from './limit.ts';
import {
  isGiven,
  isShortText,
  readImportedSession,
  readImportedSessions,
  readSessionInput,
} from './session-input.ts';
import { normalizePluginUsageListTurnsInput } from './usage-input.ts';

const MAX_PROJECT_PATH = 4096;

export interface SessionHandlerOptions {
  backends: Pick<Backends, 'getHost'>;
  events: Pick<MainEvents, 'sessions'>;
  getLocale(): string;
}

/**
 * `session.getLlmContext` is left out of the type, so this factory does not have to provide it.
 */
export type SessionHandlers = Omit<Handlers<'session'>, 'session.getLlmContext'> &
  Handlers<'project' | 'usage'>;

/**
 * Sessions and projects that a plugin brings from elsewhere, and the counters of all turns. Host-core
 * keeps a plugin to its own sessions, by the id that goes along.
 */
export function createSessionHandlers(options: SessionHandlerOptions): SessionHandlers {
  const { backends, events, getLocale } = options;
  // One limiter serves all handlers below, so different calls of the same run count together.
  const limit = createRunLimit(1);

  // Asked anew for each request and not kept, because the host may be absent or unavailable at one
  // moment and back at another.
  function host(): HostClient {
    const current = backends.getHost();
    if (!current?.isAvailable()) throw apiError('UNSUPPORTED', 'host unavailable');
    return current;
  }

  /** The members beyond those that were checked here are for host-core to check. */
  function ask<Method extends keyof PluginSessionMethods>(
    method: Method,
    { run }: HostCall,
    input: object,
  ) {
    type Params = Parameters<PluginSessionMethods[Method]>[0];
    // The cast ties the answer's type to the method's name. Taken off its object like this, `call`
    // runs without `this`, so a client whose `call` relies on it would break here.
    const call = host().call as (
      name: Method,
      params: Params,
    ) => Promise<ReturnType<PluginSessionMethods[Method]>>;
    // `pluginId` has to come last: it overwrites one that the plugin may have put into its input.
    return call(method, { ...input, pluginId: run.id } as Params);
  }

  // The reason is the name of the host's method. Listeners learn the plugin, but not which session
  // has changed.
  const announce = ({ run }: HostCall, method: keyof PluginSessionMethods) =>
    events.sessions.emit({ reason: method, pluginId: run.id });

  /** The source that sessions are said to come from, as the manifest names it. */
  function declaredSource({ run }: HostCall, given: unknown) {
    // Compared after trimming, so " mail " finds the source "mail". The id sent on is the one from
    // the manifest.
    const id = trimmed(given);
    const source = run.manifest.contributes?.sessionSources?.find((entry) => entry.id === id);
    if (source) {
      const sourceLabel = resolvePluginLocalizedString(source.label, getLocale(), source.id);
      return { source: source.id, sourceLabel };
    }
    throw denied('session source is not declared by the manifest');
  }

  function needProjects(call: HostCall, sessions: unknown[]): void {
    // A `projectId` of `null` counts as none, while 0 counts as one. Entries that are no objects
    // are passed over.
    const isPlaced = sessions.some((session) => isGiven(record(session)?.projectId));
    if (isPlaced) call.assertPermission('project.create');
  }

  /** Chats can be large, and are looked through in this process. */
  const limited =
    (handler: Handler): Handler =>
    (call, ...args) =>
      limit(call.run, async () => handler(call, ...args));

  // For calls that need only the general limits on size and depth; they change nothing, so no news
  // follows.
  const own = (method: 'plugin.session.get' | 'plugin.session.listMessages') =>
    limited((call, given) => ask(method, call, readSessionInput(given)));

  return {
    'session.import': limited(async (call, given) => {
      const input = readImportedSession(given);
      // Comes after the checks and before the host is asked, so a refused permission leaves
      // nothing stored.
      needProjects(call, [input]);
      // The declared source is spread last and so replaces a `sourceLabel` that the plugin has
      // made up.
      const session: JsonRecord = { ...input, ...declaredSource(call, input.source) };
      const answer = await ask('plugin.session.import', call, session);
      if (answer.imported) announce(call, 'plugin.session.import');
      return answer;
    }),
    'session.importBatch': limited(async (call, given) => {
      const input = readImportedSessions(given);
      needProjects(call, input.sessions);
      const batch = { ...input, ...declaredSource(call, input.source) };
      const answer = await ask('plugin.session.importBatch', call, batch);
      // The batch answers with a count, not a flag; with 0 imported there is nothing to tell.
      if (answer.imported > 0) announce(call, 'plugin.session.importBatch');
      return answer;
    }),
    'project.create': limited(async ({ run }, given = {}) => {
      const input = record(given);
      if (!input) throw apiError('INVALID_PARAMS', 'project input must be an object');
      const { path } = input;
      // The length is measured before trimming, so blanks around the path count towards the 4096
      // characters. The second test catches a path of nothing but blanks.
      if (!isShortText(path, MAX_PROJECT_PATH) || !path.trim()) {
        throw apiError('INVALID_PARAMS', 'project path must be a non-empty string');
      }
      const params = { path: path.trim(), pluginId: run.id };
      const { project } = await host().call('projects.create', params);
      // Picks three members, so whatever else the host knows of the project does not reach the
      // plugin.
      return { projectId: project.id, path: project.path, name: project.name };
    }),

    'session.list': limited((call, given) => {
      const input = readSessionInput(given);
      // The source is an optional filter here, but if the key is present it must be declared in
      // the manifest. Only the id goes along, as a label would not narrow the list.
      const source = 'source' in input ? { source: declaredSource(call, input.source).source } : {};
      return ask('plugin.session.list', call, { ...input, ...source });
    }),
    'session.get': own('plugin.session.get'),
    'session.listMessages': own('plugin.session.listMessages'),
    'session.rename': limited(async (call, given) => {
      const answer = await ask('plugin.session.rename', call, readSessionInput(given));
      // A rename that the host answers without `updated` is returned to the plugin, but not
      // announced.
      if (answer.updated) announce(call, 'plugin.session.rename');
      return answer;
    }),
    'session.delete': limited(async (call, given) => {
      const answer = await ask('plugin.session.delete', call, readSessionInput(given));
      // Whether the session was the plugin's to delete is the host's decision, so its answer must
      // be awaited before the news.
      if (answer.deleted) announce(call, 'plugin.session.delete');
      return answer;
    }),

    'usage.listTurns': limited((call, given) =>
      ask('plugin.usage.listTurns', call, normalizePluginUsageListTurnsInput(given)),
    ),
  };
}
