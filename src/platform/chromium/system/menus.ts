import type { KeyPress, MenuItem, MenuRole, Menus, Point } from '#platform';
import { isPressed, parseAccelerator } from './accelerators.ts';
import { menuTree } from './menu-tree.ts';
import type { ShowPanel } from './panels/index.ts';

export type MenuCommand = Exclude<MenuItem, { type: 'separator' }>;

/** The menus, and what a window needs to make their key combinations work. */
export interface SystemMenus extends Menus {
  /** The item of the application menu whose accelerator these keys are. */
  itemFor(keys: KeyPress): MenuCommand | undefined;
}

/** Before its content is measured; a menu is as high as its items. */
const MENU_SIZE = { width: 240, height: 40 };

/** Keys that a menu bar gives to items without any. Left to the browser, it would be what quits. */
const ROLE_KEYS: Partial<Record<MenuRole, string>> = {
  quit: 'Command+Q',
  reload: 'Command+R',
  toggleDevTools: 'Alt+Command+I',
};

function commandsOf(items: MenuItem[]): MenuCommand[] {
  return items.flatMap((item) => {
    if (item.type === 'separator') return [];
    const accelerator = item.accelerator ?? (item.role && ROLE_KEYS[item.role]);
    return [{ ...item, ...(accelerator && { accelerator }) }, ...commandsOf(item.submenu ?? [])];
  });
}

/**
 * The menu bar belongs to the browser, so the application menu is never seen; its key combinations
 * are what is left of it.
 */
export function createMenus(ports: {
  showPanel: ShowPanel;
  applicationName(): string;
  cursor(): Point | undefined;
}): SystemMenus {
  let commands: MenuCommand[] = [];
  return {
    setApplicationMenu(items) {
      commands = commandsOf(items ?? []);
    },
    itemFor(keys) {
      return commands.find(({ accelerator, enabled }) => {
        const wanted = accelerator === undefined ? undefined : parseAccelerator(accelerator);
        return wanted !== undefined && enabled !== false && isPressed(wanted, keys);
      });
    },
    popup(items, window) {
      const tree = menuTree(items);
      const { x, y } = window.bounds;
      ports
        .showPanel({
          title: ports.applicationName(),
          size: MENU_SIZE,
          at: ports.cursor() ?? { x, y },
          content: { kind: 'menu', nodes: tree.nodes },
        })
        .then((chosen) => {
          if (typeof chosen === 'number') tree.choose(chosen);
        })
        // The window went away before its menu came.
        .catch(() => {});
    },
  };
}
