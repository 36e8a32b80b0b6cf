/*
 * Builds the handler of a tool that previews a workspace file. A call has to pass its checks in
 * order: a path, an open project, an existing file inside it, then the browser host's consent. The
 * first that fails ends the call with a refusal the agent can read.
 */
import { type LocalToolHandler, toolRefusal } from '#main/children';
import type { SendToRenderer, SessionProjects } from '#main/core';
import { resolveLocalFile } from '#main/workspace';
import { record, trimmed } from '#shared/values';
import type { BrowserHost } from './host.ts';

export interface BrowserPreviewOptions {
  sessionProjects: Pick<SessionProjects, 'of'>;
  sendToRenderer: SendToRenderer;
  browserHost: Pick<BrowserHost, 'previewWorkspaceFile'>;
}

/** Opens a file of the project in a new tab of the built-in browser. */
export function createBrowserPreviewTool(options: BrowserPreviewOptions): LocalToolHandler {
  const { sessionProjects, sendToRenderer, browserHost } = options;
  return async ({ sessionId, args }) => {
    const path = trimmed(record(args)?.path);
    if (!path) return toolRefusal('BrowserPreview: `path` is required.');
    const root = await sessionProjects.of(sessionId);
    if (!root) return toolRefusal('BrowserPreview: no workspace is open.');
    if (!(await resolveLocalFile(path, root))) {
      return toolRefusal(
        `BrowserPreview: "${path}" does not resolve to an existing file inside the workspace.`,
      );
    }
    // The host gets the path as the agent wrote it, together with the root; the resolved one above
    // serves as a check only.
    const preview = browserHost.previewWorkspaceFile(sessionId, path, root);
    if (!preview.ok) return toolRefusal(preview.content);
    // Comes last, so the renderer hears of no preview that was refused.
    sendToRenderer('browserPreview', { sessionId, path });
    const content = `Requested a new Browser tab for ${path}. Once loaded, live reload updates the page when the file or sibling assets change.`;
    return { ok: true, content };
  };
}
