/*
 * Dresses a plugin's page for the window it sits in. dressPage is the way in: it reads the shape
 * from the host's arguments, marks the root as soon as there is one, and leaves what needs the
 * body and computed styles until the document is parsed. A panel then gets a bar of buttons in a
 * shadow root, a widget gets drag rules and a menu call, and a view just scrollbars and a
 * background. Clicks go out through control; the window's state comes back by their answers and by
 * an event, and both end in showState.
 */
import type { BridgeHost } from '../../platform/contract/pages.ts';
import {
  PLUGIN_PAGE_ARGUMENTS,
  PLUGIN_PAGE_CHANNELS,
  type PluginPanelWindowControlAction,
  pluginPageEvent,
} from '../../shared/plugins/page-bridge.ts';
import { builtinWindowBackground } from '../../shared/settings/appearance.ts';
import { chromeLabels } from './labels.ts';
import { installPluginScrollbarStyle } from './scrollbars.ts';

/**
 * The capsule in STYLE is centred by hand for this height: 9 above, 28 of its own and 9 below make
 * 46. Change them together.
 */
const PLUGIN_PANEL_TITLEBAR_HEIGHT = 46;
/**
 * No element is registered under this name. It also marks a page that is already dressed:
 * dressPage stops when it finds one.
 */
const TAG = 'wexa-plugin-panel-chrome';

/** Elements that take the pointer themselves, in windows that are moved by their page. */
const PAINT_THROUGH_NO_DRAG_SELECTOR = `:is(a, button, input, label, select, summary, textarea,
  [contenteditable="true"], [contenteditable="plaintext-only"], [draggable="true"], [tabindex],
  [role="button"], [role="checkbox"], [role="link"], [role="radio"], [role="switch"], [role="tab"],
  [role="textbox"], [data-wexa-plugin-no-drag])`;

/**
 * The way in which the top of a panel is kept free for the buttons: by the bridge, or by a page
 * that says so.
 */
type ChromeMode = 'legacy' | 'safe-area' | 'paint-through';
/**
 * Keys are what the page writes in its meta tag. Without the tag the lookup is for an empty
 * string, finds nothing, and the mode is "legacy".
 */
const MODES: Record<string, ChromeMode> = { v2: 'safe-area', v3: 'paint-through' };

function pluginChromeMode(): ChromeMode {
  const meta = document.querySelector<HTMLMetaElement>('meta[name="wexa-plugin-chrome"]');
  return MODES[meta?.content.trim() ?? ''] ?? 'legacy';
}

/**
 * The host ignores the pointer by default, so in "paint-through" presses reach the page beneath;
 * the other two modes catch them, and the capsule does in each mode. The hint's 126px are its 10
 * on the left, the capsule's 96 and 8, and a gap of 12.
 */
const STYLE = `
  :host { all: initial; position: fixed; inset: 0 0 auto; z-index: 2147483647; pointer-events: none;
    height: ${PLUGIN_PANEL_TITLEBAR_HEIGHT}px; color: var(--wexa-plugin-panel-page-foreground);
    font: 10px/1 system-ui, sans-serif;
    -webkit-app-region: drag; user-select: none; }
  :host([data-chrome-mode="legacy"]), :host([data-chrome-mode="safe-area"]) { pointer-events: auto; }
  /* Without a frame of the system, the window would run into what lies behind it. */
  .edge { position: fixed; inset: 0; pointer-events: none;
    border: 1px solid color-mix(in srgb, currentcolor 16%, transparent); }
  .hint { position: absolute; left: 10px; top: 0; pointer-events: none;
    line-height: ${PLUGIN_PANEL_TITLEBAR_HEIGHT}px;
    max-width: calc(100% - 126px); overflow: hidden; text-overflow: ellipsis; white-space: nowrap;
    color: color-mix(in srgb, currentcolor 46%, transparent); }
  .capsule { position: absolute; top: 9px; right: 8px; box-sizing: border-box; width: 96px;
    height: 28px; padding: 1px; display: flex; gap: 1px; border-radius: 14px; pointer-events: auto;
    border: 1px solid color-mix(in srgb, currentcolor 16%, transparent);
    background: color-mix(in srgb, currentcolor 6%, transparent); }
  button { all: unset; flex: 1; display: grid; place-items: center; border-radius: 12px;
    color: color-mix(in srgb, var(--wexa-plugin-panel-page-foreground) 58%, transparent);
    transition: background-color 150ms, color 150ms; }
  button:hover { color: var(--wexa-plugin-panel-page-foreground);
    background: color-mix(in srgb, var(--wexa-plugin-panel-page-foreground) 8%, transparent); }
  button.close:hover { color: #fff; background: rgb(210 43 51 / 78%); }
  button:focus-visible {
    box-shadow: inset 0 0 0 2px
      color-mix(in srgb, var(--wexa-plugin-panel-page-foreground) 50%, transparent); }
  svg { width: 12px; height: 12px; fill: none; stroke: currentcolor; }
  @media (prefers-reduced-motion) { button { transition: none; } }`;

/**
 * Drawn as strokes in a box of 12 by 12. The keys also pick the labels in draw, so a new glyph
 * needs a label of the same name.
 */
const GLYPHS = {
  minimize: 'M1 6.5h10',
  maximize: 'M1.5 1.5h9v9h-9z',
  restore: 'M1.5 3.5h7v7h-7zM3.5 3.5v-2h7v7h-2',
  close: 'M2 2l8 8M10 2l-8 8',
};

/** For a page whose own letters have no colour. */
const FALLBACK_FOREGROUND = { light: '#1a1c1f', dark: '#ffffff' };

/** The application's theme when the window was opened. */
function themeOf(host: BridgeHost): 'light' | 'dark' {
  const { theme } = PLUGIN_PAGE_ARGUMENTS;
  // Compares the whole argument, prefix and name together. With neither theme given, the system's
  // preference decides.
  const isGiven = (name: string) => host.arguments.includes(theme + name);
  if (isGiven('light')) return 'light';
  if (isGiven('dark')) return 'dark';
  return matchMedia('(prefers-color-scheme: light)').matches ? 'light' : 'dark';
}

/**
 * Once loading is over, DOMContentLoaded may have passed already and a listener would wait in
 * vain, so the work runs at once.
 */
const whenParsed = (work: () => void) => {
  if (document.readyState === 'loading') {
    document.addEventListener('DOMContentLoaded', work, { once: true });
  } else work();
};

/** Calls as soon as the document has a root, which is before the page's first script. */
function withRoot(work: (root: HTMLElement) => void): void {
  if (document.documentElement) {
    work(document.documentElement);
    return;
  }
  // The root is a direct child of the document, so watching the subtree is not needed.
  // Disconnecting first keeps the work to a single run.
  const changes = new MutationObserver(() => {
    if (!document.documentElement) return;
    changes.disconnect();
    work(document.documentElement);
  });
  changes.observe(document, { childList: true });
}

function addStyle(text: string): void {
  const style = document.createElement('style');
  style.textContent = text;
  // Placed first in the head, so that the page's own rules win where they are equally specific.
  document.head.prepend(style);
}

/**
 * Gives a page without a background that of the application, in light or dark, and letters to match.
 * The window's own stays as it was when the window was opened.
 */
function followScheme(): void {
  const { body, documentElement: root } = document;
  // Either element may paint the canvas, so both are asked. The colour compared with is how a
  // transparent background reads once computed.
  const hasBackground = [body, root].some((element) => {
    const { backgroundColor, backgroundImage } = getComputedStyle(element);
    return backgroundColor !== 'rgba(0, 0, 0, 0)' || backgroundImage !== 'none';
  });
  if (hasBackground) return;
  // light-dark() follows the colour scheme of the root, and "normal" would make it light for good.
  // A page that has chosen a scheme keeps it, and gets the background that belongs to it.
  if (getComputedStyle(root).colorScheme === 'normal') root.style.colorScheme = 'light dark';
  const [light, dark] = (['light', 'dark'] as const).map(builtinWindowBackground);
  root.style.backgroundColor = `light-dark(${light}, ${dark})`;
}

/** Tells the page its shape, and gives panels and widgets what the system's frame would have. */
export function dressPage(host: BridgeHost): void {
  const { widget, view } = PLUGIN_PAGE_ARGUMENTS;
  const has = (argument: string) => host.arguments.includes(argument);
  const shape = has(widget) ? 'widget' : has(view) ? 'view' : 'panel';
  // Pages can lay themselves out by this variable: 46px in a panel, 0px in widgets and views, and
  // 0px again in a panel that turns out to have the system's frame.
  const setBarHeight = (height: number) =>
    document.documentElement.style.setProperty('--wexa-plugin-titlebar-height', `${height}px`);
  withRoot((root) => {
    root.setAttribute('data-wexa-plugin-panel-shape', shape);
    setBarHeight(shape === 'panel' ? PLUGIN_PANEL_TITLEBAR_HEIGHT : 0);
  });
  whenParsed(() => {
    if (!document.body || document.querySelector(TAG)) return;
    installPluginScrollbarStyle();
    if (shape !== 'widget') followScheme();
    if (shape === 'widget') addWidgetBehaviour(host);
    else if (shape === 'panel') {
      // The system draws a frame with buttons here, whatever the window asks for.
      if (document.documentElement.dataset.frame === 'system') setBarHeight(0);
      else installPanelChrome(host);
    }
  });
}

/**
 * The type of the answer is a mere cast, which is why showState looks at the value again.
 */
const control = (host: BridgeHost, action: PluginPanelWindowControlAction) =>
  host.invoke(PLUGIN_PAGE_CHANNELS.windowControl, [action]) as Promise<{ maximized: boolean }>;

/** All of a widget moves it, save what one clicks. Its menu is the window's. */
function addWidgetBehaviour(host: BridgeHost): void {
  addStyle(`:root { -webkit-app-region: drag; user-select: none; }
    ${PAINT_THROUGH_NO_DRAG_SELECTOR} { -webkit-app-region: no-drag; }`);
  window.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    control(host, 'contextMenu').catch(() => {});
  });
}

function installPanelChrome(host: BridgeHost): void {
  const { body, documentElement: root } = document;
  const mode = pluginChromeMode();
  if (mode === 'legacy') {
    // Adds to the page's own padding: 12px become 58px. With border-box, a body of a fixed height
    // does not grow by the bar, and "important" holds both against the page's style sheets.
    const padding = Number.parseFloat(getComputedStyle(body).paddingTop) || 0;
    body.style.setProperty('box-sizing', 'border-box', 'important');
    body.style.setProperty(
      'padding-top',
      `${padding + PLUGIN_PANEL_TITLEBAR_HEIGHT}px`,
      'important',
    );
  }
  if (mode === 'paint-through') {
    addStyle(`${PAINT_THROUGH_NO_DRAG_SELECTOR} { -webkit-app-region: no-drag; }`);
    // Read when the press has reached the window.
    const mark = ({ clientY }: MouseEvent) =>
      root.style.setProperty(
        '-webkit-app-region',
        clientY < PLUGIN_PANEL_TITLEBAR_HEIGHT ? 'drag' : 'no-drag',
      );
    window.addEventListener('pointerdown', mark, { capture: true });
    // Moving the window is no selecting of texts.
    document.addEventListener('selectstart', (event) => {
      // Reads back what mark wrote at the last press: at a clientY of 45 it is "drag", at 46
      // "no-drag".
      const isInBar = root.style.getPropertyValue('-webkit-app-region') === 'drag';
      const { parentElement } = event.target as Node;
      // A selection often starts in a text node, which has no closest(); its parent answers
      // instead.
      const element = event.target instanceof Element ? event.target : parentElement;
      if (isInBar && !element?.closest(PAINT_THROUGH_NO_DRAG_SELECTOR)) event.preventDefault();
    });
  }

  const chrome = document.createElement(TAG);
  chrome.setAttribute('role', 'toolbar');
  const theme = themeOf(host);
  chrome.dataset.theme = theme;
  chrome.dataset.chromeMode = mode;
  // A closed root leaves chrome.shadowRoot null, so later changes to the bar have to go through
  // the elements held here.
  const inside = chrome.attachShadow({ mode: 'closed' });
  const style = document.createElement('style');
  style.textContent = STYLE;
  const hint = document.createElement('div');
  hint.className = 'hint';
  const capsule = document.createElement('div');
  capsule.className = 'capsule';
  capsule.setAttribute('role', 'group');
  // Seen from outside the press is one on the bar, and would move the window.
  capsule.addEventListener('pointerdown', (event) => event.preventDefault());
  const edge = document.createElement('div');
  edge.className = 'edge';
  inside.append(style, edge, capsule);
  const isDevelopment = host.arguments.includes(PLUGIN_PAGE_ARGUMENTS.development);
  if (isDevelopment && mode === 'safe-area') inside.append(hint);

  // Buttons stand in the order of these calls. showState is declared further down, which works
  // because it is first read at a click. A failed call leaves the buttons as they are.
  const createControlButton = (action: PluginPanelWindowControlAction, className: string) => {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = className;
    button.addEventListener('click', () => {
      control(host, action).then(showState, () => {});
    });
    capsule.append(button);
    return button;
  };
  const minimize = createControlButton('minimize', 'minimize');
  const maximize = createControlButton('toggleMaximize', 'maximize');
  const close = createControlButton('close', 'close');

  const { locale } = PLUGIN_PAGE_ARGUMENTS;
  const given = host.arguments.find((argument) => argument.startsWith(locale));
  // The locale arrives percent-encoded behind its prefix; without one, the browser's language is
  // taken. An appearance event can replace the labels later.
  let labels = chromeLabels(decodeURIComponent(given?.slice(locale.length) ?? navigator.language));
  let isMaximized = false;
  const draw = (button: HTMLButtonElement, glyph: keyof typeof GLYPHS) => {
    button.title = labels[glyph];
    button.ariaLabel = labels[glyph];
    button.innerHTML = `<svg viewBox="0 0 12 12" aria-hidden="true"><path d="${GLYPHS[glyph]}"/></svg>`;
  };
  const show = () => {
    chrome.ariaLabel = labels.toolbar;
    capsule.ariaLabel = labels.toolbar;
    hint.textContent = labels.safeArea;
    // Works through the hidden attribute, which a display rule for .edge in STYLE would override.
    edge.hidden = isMaximized;
    draw(minimize, 'minimize');
    draw(maximize, isMaximized ? 'restore' : 'maximize');
    draw(close, 'close');
  };
  const showState = (state: unknown) => {
    // Anything but an explicit true counts as not maximized, an empty answer included. Where
    // nothing changed, the buttons are not drawn anew.
    const next = (state as { maximized?: boolean } | undefined)?.maximized === true;
    if (next === isMaximized) return;
    isMaximized = next;
    show();
  };
  /** The buttons take the colour of the page's own letters. */
  const sample = () => {
    // The body's colour goes before the root's, and a transparent one is passed over. If both are
    // transparent, the theme found at installation picks the fallback.
    const colors = [body, root].map((element) => getComputedStyle(element).color);
    const color = colors.find((one) => one !== 'rgba(0, 0, 0, 0)') ?? FALLBACK_FOREGROUND[theme];
    chrome.style.setProperty('--wexa-plugin-panel-page-foreground', color);
  };

  show();
  sample();
  // Beside the body, not in it: a transform on the body would otherwise hold the fixed bar, and a
  // page that replaces the body's content would remove it.
  root.append(chrome);
  host.on(PLUGIN_PAGE_CHANNELS.windowState, showState);
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', sample);
  host.on(pluginPageEvent('appearance:changed'), (appearance) => {
    const { locale: next } = (appearance ?? {}) as { locale?: unknown };
    // An event without a locale keeps the present labels, but the colour is sampled again all the
    // same.
    if (typeof next === 'string') {
      labels = chromeLabels(next);
      show();
    }
    // After the page itself has changed its colours.
    setTimeout(sample);
  });
}
