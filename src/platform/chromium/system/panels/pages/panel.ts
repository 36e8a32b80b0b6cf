import type { Size } from '../../../../contract/geometry.ts';
import type { BridgeHost } from '../../../../contract/pages.ts';
import { PANEL_CHANNELS, type PanelContent, type PanelServices } from '../content.ts';
import { showFilePicker } from './file-picker.ts';
import { showMenu } from './menu.ts';
import { showQuestion } from './question.ts';
import { STYLE } from './style.ts';

declare const bridgeHost: BridgeHost;

interface Start {
  title: string;
  content: PanelContent;
}

const choose = (value: unknown) => bridgeHost.invoke(PANEL_CHANNELS.choose, [value]);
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
  if (content.kind !== 'files') size.height = Math.ceil(height);
  if (content.kind === 'menu') size.width = Math.ceil(width);
  return bridgeHost.invoke(PANEL_CHANNELS.fit, [size]);
}

function show(content: PanelContent): HTMLElement {
  if (content.kind === 'question') return showQuestion(content, choose);
  if (content.kind === 'files') return showFilePicker(content, services, choose);
  const menu = showMenu(content, choose, () => reportSize(content, menu));
  return menu;
}

async function start(): Promise<void> {
  const { title, content } = (await bridgeHost.invoke(PANEL_CHANNELS.content, [])) as Start;
  document.title = title;
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  document.adoptedStyleSheets = [sheet];
  document.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') choose(undefined);
  });
  document.addEventListener('contextmenu', (event) => event.preventDefault());
  const shown = show(content);
  document.body.replaceChildren(shown);
  await reportSize(content, shown);
}

document.addEventListener('DOMContentLoaded', start);
