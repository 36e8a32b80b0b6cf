import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { ExtensionMethods } from '#shared/host';
import { accept, type StoreHandlers } from '../server/handlers.ts';

const notKeptYet = (what: string) => () => {
  throw new CodedError('UNSUPPORTED', `${what} cannot be kept yet`);
};

/** What the desktop asks for at its start and with every turn, as a store without any of it says. */
export const pluginHandlers: StoreHandlers<
  'plugins.list' | 'plugins.setLocale' | 'plugins.loadDev' | keyof ExtensionMethods
> = {
  'plugins.list': () => ({ plugins: [] }),
  'plugins.setLocale': accept(z.object({ locale: z.string() }), () => ({ ok: true })),
  'plugins.loadDev': notKeptYet('Plugins'),
  'mcp.active': () => ({ servers: [] }),
  'skills.active': () => ({ skills: [] }),
  'skills.read': () => ({}),
  'agents.active': () => ({ subagents: [] }),
  'agents.disabledBuiltins': () => ({ disabled: [] }),
};
