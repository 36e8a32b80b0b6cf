import { readFileSync } from 'node:fs';
import type {
  DialogLook,
  Event,
  Page,
  PageRequests,
  Point,
  RequestSender,
  ShellWindow,
  Size,
  Windows,
} from '#platform';
import { EMPTY_PAGE } from '../../page/files.ts';
import {
  PANEL_CHANNELS,
  type PanelContent,
  type PanelServices,
  type PanelStart,
} from './content.ts';

export interface PanelOptions {
  title: string;
  size: Size;
  content: PanelContent;
  services?: PanelServices;
  /** Stands in front of it, centred. */
  owner?: ShellWindow;
  /** Brings it forward again. */
  calls?: Event;
  /** A menu: opens there, without a frame, and closes when it loses the focus. */
  at?: Point;
}

/** Shows a small page of the layer's own; answers what the user chose, or nothing. */
export type ShowPanel = (options: PanelOptions) => Promise<unknown>;

interface Shown {
  options: PanelOptions;
  window: ShellWindow;
  choose(value: unknown): void;
}

export function createPanels(ports: {
  windows: Pick<Windows, 'create'>;
  requests: PageRequests;
  /** The bundled script of every panel. */
  script: string;
  /** The file of the application's colours, measures and typeface. */
  theme?: string;
  look?(): DialogLook;
}): ShowPanel {
  const shown = new Map<Page, Shown>();
  const { windows, requests, script, theme, look = () => ({}) } = ports;

  const handle = (channel: string, answer: (panel: Shown, ...args: unknown[]) => unknown) => {
    requests.handle(channel, ({ page }: RequestSender, ...args) => {
      const panel = shown.get(page);
      if (!panel) throw new Error('this page is no panel');
      return answer(panel, ...args);
    });
  };
  let isServing = false;
  const serve = () => {
    if (isServing) return;
    isServing = true;
    handle(
      PANEL_CHANNELS.content,
      ({ options: { title, content } }): PanelStart => ({
        title,
        content,
        theme: theme ? readFileSync(theme, 'utf8') : '',
        look: look(),
      }),
    );
    handle(PANEL_CHANNELS.fit, ({ window, options }, needed) => {
      // Only now is it seen: at its size, with its content.
      place(window, { ...options.size, ...(needed as Partial<Size>) }, options);
      window.show();
      window.focus();
    });
    handle(PANEL_CHANNELS.service, ({ options }, name, ...args) => {
      const service = options.services?.[name as keyof PanelServices] as
        | ((...args: unknown[]) => unknown)
        | undefined;
      if (!service) throw new Error('this panel offers nothing of that kind');
      return service(...args);
    });
    handle(PANEL_CHANNELS.choose, ({ choose }, value) => choose(value));
  };

  return async (options) => {
    serve();
    const isMenu = options.at !== undefined;
    const window = windows.create({
      title: options.title,
      size: options.size,
      show: false,
      page: { bridge: { path: script }, backgroundThrottling: false },
      frame: 'none',
      resizable: options.content.kind === 'files',
      minimizable: false,
      maximizable: false,
      fullScreenable: false,
      skipTaskbar: isMenu || options.owner !== undefined,
      alwaysOnTop: isMenu,
      parent: options.owner,
    });
    let stopListening: (() => void) | undefined;
    try {
      return await new Promise((resolve, reject) => {
        shown.set(window.page, { options, window, choose: resolve });
        const loaded = window.page.load(EMPTY_PAGE);
        loaded.catch(reject);
        // A window whose page can't load closes as well, which is no answer of the user.
        window.onClosed(() => loaded.then(() => resolve(undefined), reject));
        stopListening = options.calls?.(() => {
          window.show();
          window.focus();
        });
        if (isMenu) window.onBlur(() => resolve(undefined));
      });
    } finally {
      stopListening?.();
      shown.delete(window.page);
      window.destroy();
    }
  };
}

function place(window: ShellWindow, size: Size, { owner, at }: PanelOptions): void {
  const around = owner && !owner.isDestroyed && owner.isVisible ? owner.bounds : undefined;
  if (at) window.setBounds({ ...at, ...size });
  else if (around) {
    window.setBounds({
      x: Math.round(around.x + (around.width - size.width) / 2),
      y: Math.round(around.y + (around.height - size.height) / 3),
      ...size,
    });
  } else window.setBounds(size);
}
