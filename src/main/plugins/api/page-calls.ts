import type { Page } from '#platform';
import { isPageApi } from '#shared/plugins';
import type { JsonRecord } from '#shared/values';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { Audit } from './audit.ts';
import type { PluginFiles } from './files/handlers.ts';
import { createHostCalls, type Gate } from './gate.ts';
import { PAGE_ARGUMENTS } from './page-arguments.ts';

/** A message of a plugin's page. The page's identity tells the plugin. */
export interface PageCall {
  run: LoadedPlugin;
  page: Page;
  channel: string;
  payload: JsonRecord;
  /** The file last dropped onto the page, as the browser tells it. */
  droppedPath?: string;
}

export type PageCalls = (call: PageCall) => Promise<unknown>;

export interface PageCallOptions {
  dispatchHostCall: Gate;
  audit: Audit;
  registerDroppedFile: PluginFiles['registerDroppedFile'];
}

/**
 * Answers what pages may ask of the application by themselves. All else goes to the plugin's own
 * code. A page never acts for a tool that runs meanwhile.
 */
export function createPageCalls({
  dispatchHostCall,
  audit,
  registerDroppedFile,
}: PageCallOptions): PageCalls {
  const { callOf } = createHostCalls(audit);

  return async ({ run, page, channel, payload, droppedPath }) => {
    if (channel === 'fs.registerDropped') {
      return registerDroppedFile(callOf(run, channel, { page }), payload.path, droppedPath);
    }
    if (!isPageApi(channel)) return run.ask('panel.invoke', { channel, payload });
    const result = await dispatchHostCall(run, {
      api: channel,
      args: PAGE_ARGUMENTS[channel](payload),
      page,
    });
    return result === undefined ? { ok: true } : result;
  };
}
