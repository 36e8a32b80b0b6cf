/*
 * Connects the keys pressed in pages to the items of the application menu. Setting a menu
 * subscribes to the keys of all present and future pages; a key that belongs to an item is kept
 * from the page, and the item's command runs on the window of that page. Setting another menu
 * drops the earlier subscriptions first.
 */
import type { Unsubscribe } from '../contract/events.ts';
import type { MenuRole, Menus } from '../contract/menus.ts';
import type { EditCommand, Page } from '../contract/pages.ts';
import type { ShellWindow, Windows } from '../contract/windows.ts';
import type { MenuCommand, SystemMenus } from './system/menus.ts';

const EDITS: Partial<Record<MenuRole, EditCommand>> = {
  undo: 'undo',
  redo: 'redo',
  cut: 'cut',
  copy: 'copy',
  paste: 'paste',
  pasteAndMatchStyle: 'paste',
  delete: 'delete',
  selectAll: 'selectAll',
};
/**
 * A factor and not a sum, so that zooming in and then out leads back: 1 becomes 1.1 and then 1
 * again.
 */
const ZOOM_STEP = 1.1;

/** Does what an item of the application menu is for, on the window in front. */
function runMenuCommand(item: MenuCommand, window: ShellWindow, quit: () => void): void {
  const { page } = window;
  const edit = item.role && EDITS[item.role];
  // An item's own handler goes before its role. A checkbox passes the state it is changing to: a
  // checked one passes false.
  if (item.click) item.click(item.type === 'checkbox' ? !item.checked : false);
  else if (edit) page.edit(edit);
  else if (item.role === 'quit') quit();
  else if (item.role === 'reload') page.reload();
  else if (item.role === 'resetZoom') page.zoomFactor = 1;
  else if (item.role === 'zoomIn') page.zoomFactor *= ZOOM_STEP;
  else if (item.role === 'zoomOut') page.zoomFactor /= ZOOM_STEP;
  else if (item.role === 'toggleFullScreen') window.setFullScreen(!window.isFullScreen);
  else if (item.role === 'minimize') window.minimize();
  else if (item.role === 'zoom') window.maximize();
  else if (item.role === 'toggleDevTools') {
    if (page.devTools.isOpen) page.devTools.close();
    else page.devTools.open();
  }
}

/** Makes the key combinations of the application menu work, wherever its bar cannot be shown. */
export function withMenuKeys(menus: SystemMenus, windows: Windows, quit: () => void): Menus {
  // What ends the current subscriptions: one entry for each page listened to, and one for the
  // creation of pages.
  let stops: Unsubscribe[] = [];
  const listen = (page: Page) => {
    const stop = page.onKey((key) => {
      // Releasing a key gives false here, so an item runs on the press alone.
      const item = key.type === 'down' && menus.itemFor(key);
      const window = windows.ofPage(page);
      if (!item || !window) return;
      key.refuse();
      runMenuCommand(item, window, quit);
    });
    stops.push(stop);
  };
  return {
    popup: (items, window) => menus.popup(items, window),
    setApplicationMenu(items) {
      menus.setApplicationMenu(items);
      // Without this, a key would run its item once for every menu set so far.
      for (const stop of stops) stop();
      stops = [];
      // Without a menu no page has to wait for an answer about its keys.
      if (!items) return;
      for (const { page } of windows.all) listen(page);
      stops.push(windows.onPageCreated(listen));
    },
  };
}
