/*
 * Draws the frame around a browsed page: address field, buttons, progress and failure message,
 * while the application lays the page over `main`. State comes in over the bridge: `show` replaces
 * `state` and redraws from it, whereas buttons, keys and the form send requests through `ask` and
 * leave `state` as it is. Appearance has a path of its own, on which `applyAppearance` swaps
 * `texts` and draws the failure again. Both listeners are registered before the first values are
 * asked for, so a change in between isn't missed.
 */
import { textsFor } from './texts.js';

const bridge = window.pluginBridge;
const one = (selector) => document.querySelector(selector);
const all = (selector) => [...document.querySelectorAll(selector)];
const input = one('input');
const hole = one('main');

let state = { url: '' };
/** True while the user types: the text then stays, whatever the page does. */
let isTyped = false;
let texts = textsFor('en');

/** Calls are about the tab that shows now, also when another one has taken its place on arrival. */
const ask = (channel, payload = {}) => {
  const { sessionId, tabId } = state;
  // The ids come after the payload, so they win over fields of the same names. A failed call is
  // swallowed: callers get `undefined`.
  return bridge.invoke(`browser.${channel}`, { ...payload, sessionId, tabId }).catch(() => {});
};

/** The part of an address that says whose page it is, and all that follows. */
function partsOf(address) {
  const url = URL.parse(address);
  if (!url) return ['', address];
  if (url.protocol === 'file:') {
    // Pages link to folders, too.
    const [, name] = /([^/]*)\/?$/.exec(url.pathname);
    // `/docs/my%20site/` gives `my%20site`, shown as `my site`. A stray percent sign, as in
    // `100%.html`, makes `decodeURI` throw, and the raw name is shown instead.
    try {
      return [decodeURI(name), ''];
    } catch {
      return [name, ''];
    }
  }
  if (!/^https?:$/.test(url.protocol)) return ['', address];
  const rest = address.slice(address.indexOf(url.host) + url.host.length);
  return [url.host, rest === '/' ? '' : rest];
}

function showFailure({ url, loadError }) {
  one('.failure').hidden = !loadError;
  if (!loadError) return;
  // An address without a host, or one that can't be parsed, stands in whole.
  const host = URL.parse(url)?.host || url;
  const { words, isKnown, isFinal } = texts.failure(loadError, host);
  one('.again').hidden = isFinal;
  one('.words').textContent = words;
  one('.code').textContent = isKnown ? '' : loadError;
}

function show(next) {
  // Compared before `state` is replaced: a switch of tabs drops the half-typed address, which
  // belonged to the tab before.
  const isSameTab = next.sessionId === state.sessionId && next.tabId === state.tabId;
  state = next;
  const { url, isLoading, canGoBack, canGoForward } = state;
  if (!isSameTab) {
    isTyped = false;
    input.blur();
  }
  if (!isTyped) input.value = url;
  const [host, rest] = partsOf(url);
  one('.shown :first-child').textContent = host;
  one('.shown .rest').textContent = rest;
  one('.address').title = url;
  one('[data-action="back"]').disabled = !canGoBack;
  one('[data-action="forward"]').disabled = !canGoForward;
  one('.bar [data-action="reload"]').hidden = isLoading;
  one('.bar [data-action="reload"]').disabled = !url;
  one('[data-action="stop"]').hidden = !isLoading;
  one('[data-action="outside"]').disabled = !url;
  one('.progress').hidden = !isLoading;
  showFailure(state);
  if (!url && !isSameTab) input.focus();
}

/** The colours of a plugin's theme. Its other rules are about the application's own page. */
function applyTheme(css = '') {
  const { style } = document.documentElement;
  // Removed first, so that a colour of the previous theme doesn't outlive it when the new one
  // lacks it.
  style.removeProperty('--paper');
  style.removeProperty('--accent');
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  for (const rule of sheet.cssRules) {
    if (!rule.selectorText?.startsWith(':root')) continue;
    for (const name of ['paper', 'accent']) {
      const color = rule.style.getPropertyValue(`--ds-${name}`);
      if (color) style.setProperty(`--${name}`, color);
    }
  }
}

function applyAppearance({ base, locale, palette, pluginTheme } = {}) {
  const root = document.documentElement;
  if (base === 'light' || base === 'dark') root.style.colorScheme = base;
  else root.style.removeProperty('color-scheme');
  root.dataset.palette = palette;
  applyTheme(pluginTheme?.css);
  if (!locale) return;
  root.lang = locale;
  texts = textsFor(locale);
  for (const button of all('.bar [data-action]')) {
    button.title = texts.actions[button.dataset.action];
    button.setAttribute('aria-label', button.title);
  }
  one('.again').textContent = texts.actions.reload;
  input.placeholder = texts.placeholder;
  input.setAttribute('aria-label', texts.placeholder);
  // A message on show still has the words of the previous language.
  showFailure(state);
}

function act(action) {
  if (action === 'outside') ask('openExternal');
  else ask('action', { action });
}

for (const button of all('[data-action]')) {
  button.addEventListener('click', () => act(button.dataset.action));
}

one('form').addEventListener('submit', (event) => {
  event.preventDefault();
  if (!input.value.trim()) return;
  // Cleared so that the next state may write its address into the field.
  isTyped = false;
  ask('navigate', { url: input.value });
  input.blur();
});
input.addEventListener('focus', () => input.select());
// Without a page there is nothing else that the keyboard could be meant for.
addEventListener('focus', () => {
  if (!state.url) input.focus();
});
input.addEventListener('input', () => {
  isTyped = true;
});
input.addEventListener('keydown', ({ key }) => {
  if (key !== 'Escape') return;
  isTyped = false;
  input.value = state.url;
  input.blur();
});

const KEYS = { F5: 'reload' };
// On macOS, these keys move through words.
if (!navigator.platform.startsWith('Mac')) {
  Object.assign(KEYS, { 'Alt+ArrowLeft': 'back', 'Alt+ArrowRight': 'forward' });
}
addEventListener('keydown', (event) => {
  const letter = (event.ctrlKey || event.metaKey) && event.key.toLowerCase();
  // Alt is part of the lookup, so Alt+F5 finds nothing, while Ctrl+F5 still reloads. Unmatched
  // keys return before `preventDefault` and keep their usual effect.
  const action = KEYS[event.altKey ? `Alt+${event.key}` : event.key];
  if (action) act(action);
  else if (letter === 'r') act('reload');
  else if (letter === 'l') input.focus();
  else return;
  event.preventDefault();
});

/** The application lays the page itself over this part. */
new ResizeObserver(() => {
  const { x, y, width, height } = hole.getBoundingClientRect();
  bridge.invoke('browser.setBounds', { x, y, width, height }).catch(() => {});
}).observe(hole);

bridge.on('browser:state', show);
bridge.on('appearance:changed', applyAppearance);
bridge.invoke('app.getAppearance').then(applyAppearance, () => applyAppearance({ locale: 'en' }));
bridge.invoke('browser.getState').then(
  (now) => now && show(now),
  () => {},
);
