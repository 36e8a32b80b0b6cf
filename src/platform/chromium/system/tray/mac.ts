import type { ShellImage, TrayIcon } from '#platform';
import { residentAutomation } from '../resident-script.ts';
import { residentTray } from './resident-tray.ts';

const SCRIPT = `
const item = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1);
ObjC.registerSubclass({
  name: 'TessaryMenu',
  protocols: ['NSMenuDelegate'],
  methods: {
    'choose:': { types: ['void', ['id']], implementation: (sender) => send({ chosen: Number(sender.tag) }) },
    'menuWillOpen:': { types: ['void', ['id']], implementation: () => send({ event: 'enter' }) },
    'leave:': { types: ['void', ['id']], implementation: () => send({ isLeaving: true }) },
  },
});
const target = $.TessaryMenu.alloc.init;
$.NSWorkspace.sharedWorkspace.notificationCenter.addObserverSelectorNameObject(
  target, 'leave:', 'NSWorkspaceWillPowerOffNotification', null);
function menuOf(nodes) {
  const menu = $.NSMenu.alloc.init;
  menu.autoenablesItems = false;
  for (const node of nodes) {
    if (node.kind === 'separator') {
      menu.addItem($.NSMenuItem.separatorItem);
      continue;
    }
    const entry = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent($(node.label), 'choose:', $(''));
    entry.target = target;
    entry.tag = node.id;
    entry.enabled = node.isEnabled;
    entry.state = node.isChecked ? 1 : 0;
    if (node.children.length > 0) entry.submenu = menuOf(node.children);
    menu.addItem(entry);
  }
  return menu;
}
function receive(message) {
  if (message.icon) {
    const data = $.NSData.alloc.initWithBase64EncodedStringOptions($(message.icon), 0);
    const image = $.NSImage.alloc.initWithData(data);
    image.size = $.NSMakeSize(message.width, message.height);
    image.template = message.isTemplate;
    item.button.image = image;
  }
  if (message.toolTip !== undefined) item.button.toolTip = $(message.toolTip);
  if (message.menu) {
    const menu = menuOf(message.menu);
    menu.delegate = target;
    item.menu = menu;
  }
  if (message.popUp) item.button.performClick(null);
}`;

/**
 * An icon in the menu bar of macOS. A click opens its menu. `userLeaves` is called when the user logs
 * out or shuts down, before any program is told to quit.
 */
export function createMacTray(image: ShellImage, userLeaves: () => void): TrayIcon {
  const resident = residentAutomation(SCRIPT);
  resident.onMessage(({ isLeaving }) => isLeaving && userLeaves());
  return residentTray(resident, image);
}
