import { Variant } from '@jellybrick/dbus-next';
import type { ShellImage, TrayIcon } from '#platform';
import { Emitter } from '../../../support/emitter.ts';
import {
  type BusTarget,
  connectDesktopBus,
  type DesktopBus,
  type ServedInterface,
} from '../bus.ts';
import { decoded } from '../images.ts';
import { menuTree } from '../menu-tree.ts';
import { createBusMenu } from './bus-menu.ts';

const WATCHER: BusTarget = {
  service: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const ITEM_INTERFACE = 'org.kde.StatusNotifierItem';

/** Width, height, and the pixels as alpha, red, green and blue. */
type Pixmap = [number, number, Buffer];

function pixmapOf(image: ShellImage): Pixmap {
  const { width, height, data } = decoded(image).pixels;
  const turned = Buffer.alloc(data.length);
  for (let at = 0; at < data.length; at += 4) {
    turned.writeUInt32BE(
      ((data.readUInt32BE(at) >>> 8) | (data.readUInt8(at + 3) << 24)) >>> 0,
      at,
    );
  }
  return [width, height, turned];
}

/** Tells at once, and at each change, whether a panel of this desktop shows such icons. */
export async function watchTrayHosts(
  bus: DesktopBus,
  tell: (hasHost: boolean) => void,
): Promise<void> {
  let looks = 0;
  const look = async () => {
    looks += 1;
    const current = looks;
    const hasHost =
      bus.offers(WATCHER.service) &&
      (await bus.property(WATCHER, 'IsStatusNotifierHostRegistered').catch(() => false)) === true;
    // An earlier answer may be the later one to arrive.
    if (current === looks) tell(hasHost);
  };
  bus.onOwner(WATCHER.service, look);
  bus.listen(WATCHER, 'StatusNotifierHostRegistered', look);
  bus.listen(WATCHER, 'StatusNotifierHostUnregistered', look);
  await look();
}

const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/StatusNotifierItem/Menu';

/**
 * An icon in the panel of a Linux desktop, which draws its menu too. It has a connection to the bus
 * of its own: panels drop an icon when its connection ends, and only then.
 */
export function createStatusNotifier(name: string, image: ShellImage): TrayIcon {
  const clicked = new Emitter();
  const menuAsked = new Emitter();
  const pixmap = pixmapOf(image);
  let toolTip = '';
  let isDestroyed = false;

  const tell = (emitter: Emitter) => ({
    answer() {
      emitter.emit();
      return [];
    },
  });
  const item: ServedInterface = {
    name: ITEM_INTERFACE,
    properties: {
      Category: () => new Variant('s', 'ApplicationStatus'),
      Id: () => new Variant('s', name),
      Title: () => new Variant('s', name),
      Status: () => new Variant('s', 'Active'),
      IconName: () => new Variant('s', ''),
      IconPixmap: () => new Variant('a(iiay)', [pixmap]),
      ToolTip: () => new Variant('(sa(iiay)ss)', ['', [], toolTip, '']),
      ItemIsMenu: () => new Variant('b', false),
      Menu: () => new Variant('o', MENU_PATH),
    },
    methods: {
      Activate: tell(clicked),
      SecondaryActivate: tell(clicked),
      ContextMenu: tell(menuAsked),
      Scroll: { answer: () => [] },
    },
  };

  const connect = async () => {
    const bus = await connectDesktopBus();
    if (!bus) return undefined;
    bus.serve(ITEM_PATH, item);
    bus.serve(MENU_PATH, menu.served);
    const register = () => {
      bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', [ITEM_PATH]).catch(() => {});
    };
    // A panel that starts anew knows no icons.
    bus.onOwner(WATCHER.service, (isThere) => isThere && register());
    if (isDestroyed) bus.close();
    else register();
    return bus;
  };
  const emit: DesktopBus['emit'] = (...signal) => {
    connected.then((bus) => isDestroyed || bus?.emit(...signal));
  };
  const menu = createBusMenu(MENU_PATH, () => menuAsked.emit(), emit);
  const connected = connect();

  return {
    setToolTip(text) {
      toolTip = text;
      emit({ path: ITEM_PATH, interface: ITEM_INTERFACE }, 'NewToolTip');
    },
    setMenu: (items) => menu.replace(menuTree(items)),
    popUpMenu() {},
    destroy() {
      isDestroyed = true;
      connected.then((bus) => bus?.close());
    },
    onClick: clicked.event,
    onDoubleClick: new Emitter().event,
    onRightClick: menuAsked.event,
    onPointerEnter: new Emitter().event,
  };
}
