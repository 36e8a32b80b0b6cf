import { type TrayIcon, type Trays, Unavailable } from '#platform';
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
}): SystemTrays {
  const icons = new Set<TrayIcon>();
  let hosts: { readonly hasHost: boolean } | undefined;

  return {
    async prepare(bus) {
      hosts = await watchTrayHosts(bus);
    },
    create(image) {
      if (ports.isHeadless) throw new Unavailable('the tray');
      let icon: TrayIcon;
      if (process.platform === 'win32') icon = createWindowsTray(image);
      else if (process.platform === 'darwin') icon = createMacTray(image);
      else if (hosts?.hasHost) icon = createStatusNotifier(ports.applicationName(), image);
      else throw new Unavailable('the tray');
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
