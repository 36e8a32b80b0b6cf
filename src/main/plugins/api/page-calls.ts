import type { Page } from '#platform';
import { isPageApi } from '#shared/plugins';
import type { JsonRecord } from '#shared/values';
import type { PluginRun } from '../process/run.ts';
import type { PluginFiles } from './files/handlers.ts';
import { createHostCalls, type Gate, type PluginAuditEntry } from './gate.ts';
import { PAGE_ARGUMENTS } from './page-arguments.ts';

/** A message of a plugin's page. The page's identity tells the plugin. */
export interface PageCall {
  run: PluginRun;
  page: Page;
  channel: string;
  payload: JsonRecord;
  /** The file last dropped onto the page, as the browser tells it. */
  droppedPath?: string;
}

export type PageCalls = (call: PageCall) => Promise<unknown>;

export interface PageCallOptions {
  gate: Gate;
  audit(entry: PluginAuditEntry): void;
  registerDropped: PluginFiles['registerDropped'];
}

/**
 * Answers what pages may ask of the application by themselves. All else goes to the plugin's own
 * code. A page never acts for a tool that runs meanwhile.
 */
export function createPageCalls({ gate, audit, registerDropped }: PageCallOptions): PageCalls {
  const { callOf } = createHostCalls(audit);

  return async ({ run, page, channel, payload, droppedPath }) => {
    if (channel === 'fs.registerDropped') {
      return registerDropped(callOf(run, channel, { page }), payload.path, droppedPath);
    }
    if (!isPageApi(channel)) return run.ask('panel.invoke', { channel, payload });
    const result = await gate(run, { api: channel, args: PAGE_ARGUMENTS[channel](payload), page });
    return result === undefined ? { ok: true } : result;
  };
}
