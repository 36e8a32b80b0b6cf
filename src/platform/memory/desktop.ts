/*
 * Plays the tray, menus, images, dialogs, notifications, shortcuts, power blockers and system
 * opener with plain objects in memory. What the application asks for is kept in public fields and
 * arrays that a test reads back, while emitters and extra methods let the test act as the user or
 * the system. Each class keeps its own state, and nothing is drawn. The disk is used just to read
 * images and to write shortcut files.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import type { GlobalShortcuts, PowerBlockers } from '../contract/application.ts';
import type {
  Dialogs,
  MessageBoxOptions,
  Notifications,
  SystemNotification,
  SystemShell,
} from '../contract/desktop.ts';
import type { Images, ShellImage } from '../contract/images.ts';
import type { MenuItem, Menus, TrayIcon, Trays } from '../contract/menus.ts';
import { Unavailable } from '../contract/unavailable.ts';
import type { ShellWindow } from '../contract/windows.ts';
import { Emitter } from '../support/emitter.ts';

/** The labels of a menu in reading order; "-" for a separator. */
export const labelsOf = (items: readonly MenuItem[]) =>
  items.map((item) => (item.type === 'separator' ? '-' : (item.label ?? item.role ?? '')));

/**
 * Matches by label alone: an item that shows its role instead can't be chosen, submenus aren't
 * searched, and of two items with the same label the first wins. A label that isn't there throws,
 * so a test fails at the choice itself and not later at a missing effect.
 */
function choose(items: readonly MenuItem[], label: string): void {
  const item = items.find((one) => one.type !== 'separator' && one.label === label);
  // The separator is tested again for the type checker, which doesn't carry the narrowing out of
  // the search callback.
  if (!item || item.type === 'separator') throw new Error(`the menu has no "${label}"`);
  // An item without a handler can be chosen, with no effect.
  item.click?.(false);
}

/**
 * The application subscribes through the `on` events, and a test fires the emitter behind each.
 * Fields are initialised from top to bottom, so an emitter has to stand above the event that is
 * taken from it.
 */
export class MemoryTray implements TrayIcon {
  readonly image: ShellImage;
  toolTip = '';
  menu: MenuItem[] = [];
  isDestroyed = false;
  isMenuOpen = false;
  readonly click = new Emitter();
  readonly doubleClick = new Emitter();
  readonly rightClick = new Emitter();
  readonly pointerEnter = new Emitter();
  readonly onClick = this.click.event;
  readonly onDoubleClick = this.doubleClick.event;
  readonly onRightClick = this.rightClick.event;
  readonly onPointerEnter = this.pointerEnter.event;

  constructor(image: ShellImage) {
    this.image = image;
  }
  setToolTip(text: string): void {
    this.toolTip = text;
  }
  setMenu(items: MenuItem[]): void {
    this.menu = items;
  }
  popUpMenu(): void {
    // Nothing here sets this back, so it tells that the menu was opened at some time, even after
    // an item was chosen.
    this.isMenuOpen = true;
  }
  destroy(): void {
    this.isDestroyed = true;
  }
  /** The user chooses an item. */
  choose(label: string): void {
    choose(this.menu, label);
  }
}

export class MemoryTrays implements Trays {
  /** Newest last, destroyed ones too. */
  readonly all: MemoryTray[] = [];
  readonly #shownChange = new Emitter();
  readonly onShownChange = this.#shownChange.event;
  areShown = true;
  /** The panel that shows the icons comes or goes. */
  show(shown: boolean): void {
    // Changed before the event goes out, so a listener that calls `create` at once meets the new
    // state. Icons made earlier stay in `all` when the panel goes; just new ones are refused.
    this.areShown = shown;
    this.#shownChange.emit();
  }
  create(image: ShellImage): MemoryTray {
    if (!this.areShown) throw new Unavailable('the tray');
    const tray = new MemoryTray(image);
    this.all.push(tray);
    return tray;
  }
}

export class MemoryMenus implements Menus {
  /**
   * Null before a menu is set and also after one is taken away.
   */
  application: MenuItem[] | null = null;
  setApplicationMenu(items: MenuItem[] | null): void {
    this.application = items;
  }
  popup(): void {}
}

/**
 * The bytes that every PNG file starts with. They alone decide here whether there is an image.
 */
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

/** Reads PNG files only, and of them only the size. */
class MemoryImage implements ShellImage {
  readonly #png: Buffer;
  readonly isEmpty: boolean;
  readonly size: { width: number; height: number };
  readonly isTemplate: boolean;

  /**
   * The second argument is how `resize` and `asTemplate` hand on the same bytes with another size
   * or mark. The pixels are not scaled, so `toPng` of a resized image still returns the bytes it
   * was first made from.
   */
  constructor(png: Buffer, { size, isTemplate = false }: Partial<MemoryImage> = {}) {
    this.#png = png;
    // `subarray` stops at the end of a short buffer without throwing, so fewer than eight bytes
    // simply fail the comparison and count as empty.
    this.isEmpty = !png.subarray(0, 8).equals(PNG_SIGNATURE);
    // In a PNG the header chunk follows the signature: 8 bytes of signature, 4 of length and 4 of
    // type put the width at 16 and the height at 20, both big-endian. An empty image is 0 by 0
    // even if a size was asked for, and its bytes aren't read, since reading past the end would
    // throw.
    this.size = this.isEmpty
      ? { width: 0, height: 0 }
      : (size ?? { width: png.readUInt32BE(16), height: png.readUInt32BE(20) });
    this.isTemplate = isTemplate;
  }
  resize = (size: { width: number; height: number }) => new MemoryImage(this.#png, { size });
  asTemplate = () => new MemoryImage(this.#png, { size: this.size, isTemplate: true });
  toPng = () => this.#png;
}

export class MemoryImages implements Images {
  fromFile(path: string): ShellImage {
    try {
      // The constructor belongs inside the `try` too: a file that has the signature but ends
      // before its height throws there, and then gives an empty image just as a missing file does.
      return new MemoryImage(readFileSync(path));
    } catch {
      return new MemoryImage(Buffer.alloc(0));
    }
  }
  fromPng = (bytes: Buffer) => new MemoryImage(bytes);
}

/**
 * `answer` is the resolve function of the promise that `messageBox` returned, so the first call
 * settles it and later ones change nothing. The question stays in the list afterwards.
 */
interface Question {
  options: MessageBoxOptions;
  owner: ShellWindow | undefined;
  /** The user clicks the button. */
  answer(button: number): void;
}

export class MemoryDialogs implements Dialogs {
  /** Every question so far; each waits until it is answered. */
  readonly questions: Question[] = [];
  /** The files that the user chooses in dialogs. */
  chosen: string[] = [];

  /**
   * The promise's executor runs at once, so the question is in the list as soon as this returns,
   * before the caller awaits anything.
   */
  messageBox(options: MessageBoxOptions, owner?: ShellWindow): Promise<number> {
    return new Promise((answer) => this.questions.push({ options, owner, answer }));
  }
  readonly broughtForward = new Emitter();
  bringForward = () => this.broughtForward.emit();
  setTexts(): void {}
  setLook(): void {}
  /**
   * `chosen` is read at the time of the call, so a test fills it beforehand. While it is empty,
   * `open` gives no paths and `save` gives undefined.
   */
  open = async () => ({ paths: this.chosen });
  save = async () => this.chosen[0];
}

class MemoryNotification implements SystemNotification {
  readonly title: string;
  readonly body: string;
  isClosed = false;
  readonly clicked = new Emitter();
  readonly closed = new Emitter();
  readonly failed = new Emitter<string>();
  /**
   * The emitter isn't kept, so this event can be subscribed to but doesn't fire.
   */
  readonly onShow = new Emitter().event;
  readonly onClick = this.clicked.event;
  readonly onClose = this.closed.event;
  readonly onFailed = this.failed.event;

  constructor({ title, body }: { title: string; body: string }) {
    this.title = title;
    this.body = body;
  }
  /** The user's doing, or the application's. */
  close(): void {
    // Set before the event, so listeners already find the notification closed. Each call emits
    // again, also on a closed one.
    this.isClosed = true;
    this.closed.emit();
  }
}

export class MemoryNotifications implements Notifications {
  isSupported = true;
  /** Newest last, closed ones too. */
  readonly all: MemoryNotification[] = [];
  show(content: { title: string; body: string }): SystemNotification {
    const notification = new MemoryNotification(content);
    this.all.push(notification);
    return notification;
  }
}

export class MemoryShortcuts implements GlobalShortcuts {
  readonly #handlers = new Map<string, () => void>();
  /** Combinations that another application keeps. */
  readonly taken = new Set<string>();

  get registered(): string[] {
    // A new array in the order of registration; a list taken earlier doesn't change with later
    // registrations.
    return [...this.#handlers.keys()];
  }
  register(accelerator: string, handler: () => void): boolean {
    // A refusal leaves the first handler in place. Accelerators are compared as plain strings, so
    // two spellings of one combination count as two.
    if (this.taken.has(accelerator) || this.#handlers.has(accelerator)) return false;
    this.#handlers.set(accelerator, handler);
    return true;
  }
  unregister(accelerator: string): void {
    this.#handlers.delete(accelerator);
  }
  unregisterAll(): void {
    this.#handlers.clear();
  }
  /** The user presses the keys, whichever application is in front. */
  press(accelerator: string): void {
    this.#handlers.get(accelerator)?.();
  }
}

export class MemoryPower implements PowerBlockers {
  /** The blockers that hold now. */
  readonly held: string[] = [];
  /** The system lets go of the newest one. */
  lose: (reason: Error) => void = () => {};
  /**
   * `lose` holds the callback of the latest start only. Calling it leaves `held` as it is; the
   * entry goes when the returned function is called.
   */
  start(...[kind, lost]: Parameters<PowerBlockers['start']>): () => void {
    this.held.push(kind);
    this.lose = lost;
    // Makes the release count once. With two equal kinds held, a second call would otherwise
    // remove the other holder's entry, and with none left `indexOf` would give -1, for which
    // `splice` takes out the last entry, whatever it is.
    let isHeld = true;
    return () => {
      if (isHeld) this.held.splice(this.held.indexOf(kind), 1);
      isHeld = false;
    };
  }
}

export class MemorySystem implements SystemShell {
  /** Addresses and paths that were handed to other programs. */
  readonly opened: string[] = [];
  async openExternal(url: string): Promise<void> {
    this.opened.push(url);
  }
  async openPath(path: string): Promise<string> {
    this.opened.push(path);
    return '';
  }
  async showItemInFolder(path: string): Promise<void> {
    this.opened.push(path);
  }
  /**
   * Resolves without touching or recording the file, which is still on the disk afterwards.
   */
  async trashItem(): Promise<void> {}
  /** The file holds the link's members as JSON. */
  writeShortcut(path: string, shortcut: object): boolean {
    // This is a real write: it replaces a file at that path and throws if the folder doesn't
    // exist.
    writeFileSync(path, JSON.stringify(shortcut));
    return true;
  }
}
