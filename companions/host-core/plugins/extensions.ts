import type { ExtensionMethods } from '#shared/host';
import type { StoreHandlers } from '../server/handlers.ts';

/** What the desktop asks for with every turn, as a store without any of it says. */
export const extensionHandlers: StoreHandlers<
  keyof ExtensionMethods &
    ('skills.active' | 'skills.read' | 'agents.active' | 'agents.disabledBuiltins')
> = {
  'skills.active': () => ({ skills: [] }),
  'skills.read': () => ({}),
  'agents.active': () => ({ subagents: [] }),
  'agents.disabledBuiltins': () => ({ disabled: [] }),
};
