/*
 * Runs a panel's page: it asks the host for the content, dresses the document, shows a question, a
 * file picker or a menu, and then reports the size. All traffic with the host passes through
 * `bridgeHost.invoke`, with separate channels for the content, the size, the services and the
 * final choice.
 */
import type { Size } from '../../../../contract/geometry.ts';
import type { BridgeHost } from '../../../../contract/pages.ts';
import {
  PANEL_CHANNELS,
  type PanelContent,
  type PanelServices,
  type PanelStart,
} from '../content.ts';
import { showFilePicker } from './file-picker.ts';
import { showMenu } from './menu.ts';
import { showQuestion } from './question.ts';
import { STYLE } from './style.ts';

declare const bridgeHost: BridgeHost;

const choose = (value: unknown) => bridgeHost.invoke(PANEL_CHANNELS.choose, [value]);
/**
 * Turns a service name into a function that sends this name, followed by its arguments, over the
 * one service channel.
 */
const service =
  (name: keyof PanelServices) =>
  (...args: unknown[]) =>
    bridgeHost.invoke(PANEL_CHANNELS.service, [name, ...args]);
const services = {
  list: service('list'),
  makeFolder: service('makeFolder'),
  locate: service('locate'),
} as PanelServices;

/** Reports the room that the content takes; a picker fills whatever it is given. */
function reportSize(content: PanelContent, shown: HTMLElement) {
  const { width, height } = shown.getBoundingClientRect();
  const size: Partial<Size> = {};
  // A question reports only its height, a menu both measures. Rounding up, 120.2 to 121, keeps the
  // last fraction of a pixel from being cut off.
  if (content.kind !== 'files') size.height = Math.ceil(height);
  if (content.kind === 'menu') size.width = Math.ceil(width);
  return bridgeHost.invoke(PANEL_CHANNELS.fit, [size]);
}

/** Wears the palette, the size and the face of type that the user has chosen. */
function dress({ theme, look }: PanelStart): void {
  const { dataset, style } = document.documentElement;
  const isLight = matchMedia('(prefers-color-scheme: light)');
  const follow = () => {
    dataset.theme = isLight.matches ? 'light' : 'dark';
  };
  follow();
  isLight.addEventListener('change', follow);
  if (look.palette) dataset.palette = look.palette;
  if (look.fontFamily) style.setProperty('--font-sans', look.fontFamily);
  if (look.fontScale) style.setProperty('--font-scale', String(look.fontScale));
  // Of two rules with equal weight the later sheet wins, so the layout comes after the theme.
  document.adoptedStyleSheets = [theme, STYLE].map((text) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
  });
}

function show({ title, content }: PanelStart): HTMLElement {
  if (content.kind === 'question') return showQuestion(content, choose);
  if (content.kind === 'files') return showFilePicker(content, title, services, choose);
  // The callback may name `menu` before it is assigned, because it runs only when a level is
  // entered, after `showMenu` has returned.
  const menu = showMenu(content, choose, () => reportSize(content, menu));
  return menu;
}

async function start(): Promise<void> {
  const panel = (await bridgeHost.invoke(PANEL_CHANNELS.content, [])) as PanelStart;
  document.title = panel.title;
  dress(panel);
  document.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') choose(undefined);
  });
  document.addEventListener('contextmenu', (event) => event.preventDefault());
  const shown = show(panel);
  // The content must be in the document before it is measured; until then its box is empty.
  document.body.replaceChildren(shown);
  // The size depends on the typeface.
  await document.fonts.ready;
  await reportSize(panel.content, shown);
}

document.addEventListener('DOMContentLoaded', start);
