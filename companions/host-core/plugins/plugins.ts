import { z } from 'zod';
import { accept, type StoreHandlers } from '../server/handlers.ts';

/** What the desktop asks at its start, answered for a store that takes no plugins yet. */
export const pluginHandlers: StoreHandlers<'plugins.list' | 'plugins.setLocale'> = {
  'plugins.list': () => ({ plugins: [] }),
  'plugins.setLocale': accept(z.object({ locale: z.string() }), () => ({ ok: true })),
};
