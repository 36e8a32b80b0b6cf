/*
 * Makes two tools that the agent calls in the desktop: one shows a workspace file in the browser,
 * the other returns the text of a skill. Both read their arguments as unknown values and answer
 * expected failures with a `refusal`, a result the agent can read, rather than by throwing. They
 * learn the project differently: the preview asks the host through `projectOf`, while the skill
 * tool looks it up in the shared `sessionProjects` map.
 */
import { dirname } from 'node:path';
import type { BrowserHost } from '#main/browser';
import type { LocalToolHandler, LocalToolResult } from '#main/children';
import type { Contributions } from '#main/contributions';
import type { Backends, SendToRenderer } from '#main/core';
import type { BuiltinSkills, SkillDocument } from '#main/skills';
import { resolveLocalFile } from '#main/workspace';
import { CodedError, messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { record, trimmed } from '#shared/values';
import type { UserExtensions } from './extensions.ts';

export const refusal = (content: string): LocalToolResult => ({
  ok: false,
  isError: true,
  content,
});

/** The folder that a session works in; nothing when it has none or cannot be read. */
export async function projectOf(
  host: HostClient | null,
  sessionId: string,
): Promise<string | undefined> {
  // Only the path is wanted, so the messages that come with the session are kept to one.
  const params = { id: sessionId, messageLimit: 1 };
  // A missing host and a failed call both end as undefined, so callers have a single case to
  // handle.
  const answer = await host?.call('session.get', params).catch(() => undefined);
  return trimmed(answer?.session?.projectPath);
}

export interface BrowserPreviewOptions {
  backends: Backends;
  sendToRenderer: SendToRenderer;
  browserHost: Pick<BrowserHost, 'previewWorkspaceFile'>;
}

/** Opens a file of the project in a new tab of the built-in browser. */
export function createBrowserPreviewTool(options: BrowserPreviewOptions): LocalToolHandler {
  const { backends, sendToRenderer, browserHost } = options;
  return async ({ sessionId, args }) => {
    const path = trimmed(record(args)?.path);
    if (!path) return refusal('BrowserPreview: `path` is required.');
    const root = await projectOf(backends.getHost(), sessionId);
    if (!root) return refusal('BrowserPreview: no workspace is open.');
    // The path comes from the agent, so it has to resolve to an existing file inside the root
    // before the browser is asked for anything.
    if (!(await resolveLocalFile(path, root))) {
      return refusal(
        `BrowserPreview: "${path}" does not resolve to an existing file inside the workspace.`,
      );
    }
    const preview = browserHost.previewWorkspaceFile(sessionId, path, root);
    if (!preview.ok) return refusal(preview.content);
    // The page is told only after the preview was accepted; a refused one leaves no trace there.
    sendToRenderer('browserPreview', { sessionId, path });
    const content = `Requested a new Browser tab for ${path}. Once loaded, live reload updates the page when the file or sibling assets change.`;
    return { ok: true, content };
  };
}

export interface SkillToolOptions {
  sessionProjects: ReadonlyMap<string, string>;
  builtinSkills: BuiltinSkills;
  extensions: Pick<UserExtensions, 'loadUserSkillBody' | 'activeUserSkills'>;
  contributions: Pick<Contributions, 'find' | 'list'>;
  pluginActiveInProject(pluginId: string, projectPath?: string): boolean;
}

const skillText = ({ id, name, location, body }: SkillDocument) =>
  [
    `# Skill: ${name} (${id})`,
    `Location: ${location}`,
    `References are relative to ${dirname(location)}.`,
    '',
    body,
  ].join('\n');

/** Hands the agent the document of a skill. */
export function createSkillTool(options: SkillToolOptions): LocalToolHandler {
  const { sessionProjects, builtinSkills, extensions, contributions } = options;

  // Gathers the ids for the refusal text. It runs only after a skill failed to load, so a
  // successful call does not pay for the three lists.
  async function availableIds(projectPath: string | undefined): Promise<string[]> {
    const ofPlugins = contributions
      .list('skills')
      .filter(({ pluginId }) => options.pluginActiveInProject(pluginId, projectPath));
    const ofUser = await extensions.activeUserSkills(projectPath);
    const builtin = await builtinSkills.list({ workspacePath: projectPath, pluginPaths: [] });
    return [...builtin, ...ofUser, ...ofPlugins].map(({ id }) => id);
  }

  return async ({ sessionId, args }) => {
    const id = trimmed(record(args)?.id);
    if (!id) return refusal('Skill: `id` is required. Use an id from the Skills section.');
    const projectPath = sessionProjects.get(sessionId);
    try {
      // The first source that has the id wins: built-in, then the user's, then a plugin's. A
      // user's skill that is not active in the project throws instead of giving nothing, which
      // ends the search before the plugins are asked.
      const skill =
        (await builtinSkills.load(id)) ??
        (await extensions.loadUserSkillBody(id, projectPath)) ??
        (await contributions.find('skills', id)?.load());
      // Thrown to reach the catch below, so that an unknown id and a failed load get the same kind
      // of answer, one that lists the ids the agent could use instead.
      if (!skill) throw new CodedError('NOT_FOUND', `there is no skill "${id}"`);
      return { ok: true, content: skillText(skill) };
    } catch (error) {
      const ids = await availableIds(projectPath);
      const available = ids.length > 0 ? ` Available skills: ${ids.join(', ')}.` : '';
      return refusal(`Skill: ${messageOf(error)}.${available}`);
    }
  };
}
