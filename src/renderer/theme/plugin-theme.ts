import type { PluginTheme } from '#shared/ipc';
import { isLockedOut } from './locked-out.ts';

/**
 * A theme may come from anybody, and could lay an "Allow" over the whole window. So it does not reach
 * the elements of the class `beyond-themes`, where something is decided: its selectors match nothing
 * there, base.css undoes what would be inherited, and of its colours only two come in, which
 * everything else follows from. What lies over such an element is seen by `watchSight`.
 */
const REACH = ':where(:not(.beyond-themes, .beyond-themes *))';

/** The two colours, held to what text is readable with. */
const COLORS = {
  dark: {
    '--ds-paper': 'min(l, 0.27) min(c, 0.05) h / 1',
    '--ds-accent': 'clamp(0.73, l, 0.81) c h / 1',
  },
  light: {
    '--ds-paper': 'max(l, 0.97) min(c, 0.02) h / 1',
    '--ds-accent': 'clamp(0.45, l, 0.53) c h / 1',
  },
};

/** Variables of the page itself. */
const OWN_VARIABLE = /^--(?:ds|font|text|type|margin|motion)-/;

/** Narrows a list of selectors, as the browser writes it, to what a theme may reach. */
export function withinReach(selectors: string): string {
  let depth = 0;
  let isNarrowed = false;
  let narrowed = '';
  for (const [part] of selectors.matchAll(/\\.|"(?:\\.|[^"\\])*"|::|./gs)) {
    if (depth === 0 && (part === '::' || part === ',')) {
      if (!isNarrowed) narrowed += REACH;
      // All up to the next comma belongs to the pseudo-element.
      isNarrowed = part === '::';
    } else if (part === '(' || part === '[') depth++;
    else if (part === ')' || part === ']') depth--;
    narrowed += part;
  }
  return isNarrowed ? narrowed : narrowed + REACH;
}

/** As the browser compares them: "ſ" is an "s", which small letters alone would keep. */
const fontNames = (list: string) =>
  list.split(',').map((name) => name.replaceAll(/["']/g, '').trim().toLowerCase().toUpperCase());

/** Takes out of a sheet what would reach further than a theme may. */
function restrict(
  rules: Pick<CSSGroupingRule, 'cssRules' | 'deleteRule' | 'insertRule'>,
  ownFonts: readonly string[],
  isInRule = false,
): void {
  for (let index = rules.cssRules.length - 1; index >= 0; index--) {
    const rule = rules.cssRules[index];
    let isAllowed = true;
    if (rule instanceof CSSStyleRule) {
      const given = rule.selectorText;
      rule.selectorText = withinReach(given);
      isAllowed = rule.selectorText !== given;
      restrict(rule, ownFonts, true);
    } else if (rule instanceof CSSKeyframesRule) {
      // From a layer, they don't take the place of the page's own by the same name.
      rules.insertRule(`@layer { ${rule.cssText} }`, index + 1);
      isAllowed = false;
    } else if (rule instanceof CSSFontFaceRule) {
      isAllowed = !ownFonts.includes(
        fontNames(rule.style.getPropertyValue('font-family'))[0] ?? '',
      );
    } else if (rule instanceof CSSPropertyRule) {
      isAllowed = !OWN_VARIABLE.test(rule.name);
    } else if (rule instanceof CSSNestedDeclarations) {
      // Outside a rule, they style whatever an `@scope` begins with.
      isAllowed = isInRule;
    } else if (rule instanceof CSSGroupingRule) {
      restrict(rule, ownFonts, isInRule);
    }
    if (!isAllowed) rules.deleteRule(index);
  }
}

/** The fonts that are used beyond the reach of themes. */
function ownFonts(): string[] {
  const probe = document.createElement('i');
  probe.className = 'beyond-themes';
  document.documentElement.append(probe);
  const style = getComputedStyle(probe);
  const fonts = ['--font-sans', '--font-mono'].map((name) => style.getPropertyValue(name));
  probe.remove();
  return fontNames(fonts.join());
}

interface Shown {
  theme: PluginTheme;
  /** As the user has chosen them. */
  fontFamily: string | undefined;
  fontScale: number;
}

/** Between two looks at whether a new theme leaves something to press. Twice not is too much. */
const LOOK_MS = 1500;

/** Why a theme is off: it has covered a question, or all of the page. */
export type HiddenByTheme = 'question' | 'page';

let shown: Shown | undefined;
/** The reasons for which the theme is set aside, such as a question. */
const aside = new Set<object>();
/** The theme has locked the user out: it is off until there is another one. */
const lockedOut = {};
let look: ReturnType<typeof setTimeout> | undefined;
let tellAside = (_hidden: HiddenByTheme) => {};
const followers = new Set<() => void>();

export const isPluginThemeShown = () => shown !== undefined && aside.size === 0;

/** Calls the listener each time that a theme of a plugin has come or gone. */
export function followPluginTheme(listener: () => void): () => void {
  followers.add(listener);
  return () => void followers.delete(listener);
}

function draw({ theme, fontFamily, fontScale }: Shown): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`${theme.css}\n${theme.variablesCss ?? ''}`);
  restrict(sheet, [...fontNames(fontFamily ?? ''), ...ownFonts()]);
  const last = sheet.insertRule('[data-plugin-theme] .beyond-themes {}', sheet.cssRules.length);
  // Such sheets come after all others: a theme has the last word.
  document.adoptedStyleSheets = [sheet];
  document.documentElement.dataset.pluginTheme = theme.id;

  const { style } = sheet.cssRules[last] as CSSStyleRule;
  if (fontFamily) style.setProperty('--font-sans', fontFamily);
  style.setProperty('--font-scale', String(fontScale));
  const root = getComputedStyle(document.documentElement);
  for (const [name, bounds] of Object.entries(COLORS[theme.base])) {
    const color = [root.getPropertyValue(name), 'gray']
      .map((given) => `oklch(from ${given} ${bounds})`)
      .find((bounded) => CSS.supports('color', bounded));
    style.setProperty(name, color ?? null);
  }
}

function drawAnew(): void {
  const { dataset } = document.documentElement;
  const wasShown = dataset.pluginTheme !== undefined;
  if (shown && aside.size === 0) draw(shown);
  else {
    document.adoptedStyleSheets = [];
    delete dataset.pluginTheme;
  }
  if (wasShown !== isPluginThemeShown()) for (const tell of [...followers]) tell();
}

/** Looks whether there is still something to press once the theme has come in. */
function watchLockOut(wasLockedOut = false): void {
  clearTimeout(look);
  look = setTimeout(() => {
    if (!isPluginThemeShown()) return;
    const isOut = isLockedOut();
    if (isOut === false) return;
    if (!isOut || !wasLockedOut) return watchLockOut(isOut);
    aside.add(lockedOut);
    drawAnew();
    tellAside('page');
  }, LOOK_MS);
}

/** A layer that covers another page only is found by the presses that reach nothing. */
function lookAfterPress({ target }: Event): void {
  const isNothing = target === document.body || target === document.documentElement;
  if (isNothing && isPluginThemeShown()) watchLockOut();
}

export function showPluginTheme(next: Shown | undefined): void {
  const isSame =
    next?.theme === shown?.theme &&
    next?.fontFamily === shown?.fontFamily &&
    next?.fontScale === shown?.fontScale;
  // Each change draws the whole page anew. The first one ends what the page began with.
  if (next && isSame) return;
  const isOther = next?.theme.id !== shown?.theme.id || next?.theme.css !== shown?.theme.css;
  shown = next;
  if (isOther) aside.delete(lockedOut);
  drawAnew();
  if (!isOther || !next) return;
  watchLockOut();
  addEventListener('pointerdown', lookAfterPress, { capture: true, passive: true });
}

/** Shows the page without the plugin's theme until the returned function is called. */
export function setPluginThemeAside(): () => void {
  const reason = {};
  aside.add(reason);
  drawAnew();
  tellAside('question');
  return () => {
    if (aside.delete(reason)) drawAnew();
  };
}

/** Calls the listener when the theme has been set aside. There is one listener. */
export function onPluginThemeAside(listener: (hidden: HiddenByTheme) => void): void {
  tellAside = listener;
}
