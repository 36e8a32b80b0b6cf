import { type TrayIcon, type Trays, Unavailable } from '#platform';
import { Emitter } from '../../../support/emitter.ts';
import type { DesktopBus } from '../bus.ts';
import { createMacTray } from './mac.ts';
import { createStatusNotifier, watchTrayHosts } from './status-notifier.ts';
import { createWindowsTray } from './windows.ts';

export interface SystemTrays extends Trays {
  /** Linux: looks for a panel that shows icons. Before that there is none. */
  prepare(bus: DesktopBus): Promise<void>;
  dispose(): void;
}

export function createTrays(ports: {
  applicationName(): string;
  isHeadless: boolean;
  /** macOS: the user logs out, or shuts down. Nobody else tells us. */
  userLeaves(): void;
}): SystemTrays {
  const icons = new Set<TrayIcon>();
  const shownChange = new Emitter();
  let areShown = !ports.isHeadless && process.platform !== 'linux';

  return {
    get areShown() {
      return areShown;
    },
    onShownChange: shownChange.event,
    prepare: (bus) =>
      watchTrayHosts(bus, (hasHost) => {
        if (hasHost === areShown) return;
        areShown = hasHost;
        shownChange.emit();
      }),
    create(image) {
      if (!areShown) throw new Unavailable('the tray');
      let icon: TrayIcon;
      if (process.platform === 'win32') icon = createWindowsTray(image);
      else if (process.platform === 'darwin') icon = createMacTray(image, ports.userLeaves);
      else icon = createStatusNotifier(ports.applicationName(), image);
      icons.add(icon);
      return {
        ...icon,
        destroy() {
          if (icons.delete(icon)) icon.destroy();
        },
      };
    },
    dispose() {
      for (const icon of icons) icon.destroy();
      icons.clear();
    },
  };
}
