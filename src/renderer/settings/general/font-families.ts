import type { SearchMenuItem } from '#renderer/kit';

/** Stand in for letters that the chosen family lacks. */
const FONT_FALLBACK_STACK = '"PingFang SC", "Hiragino Sans GB", "Microsoft YaHei", sans-serif';

/** The stored value of an installed family: a list as style sheets take it. */
export const fontStackFor = (family: string): string =>
  `'${family.replaceAll('\\', '\\\\').replaceAll("'", "\\'")}', ${FONT_FALLBACK_STACK}`;

/** The first family of such a list. */
export function primaryFontFamily(stack: string): string {
  const quoted = /^\s*(['"])((?:\\.|(?!\1)[^\\])*)\1/.exec(stack)?.[2];
  return quoted?.replace(/\\(.)/g, '$1') ?? stack.split(',', 1)[0]?.trim() ?? '';
}

export interface FontTexts {
  systemDefault: string;
  installed: string;
  saved: string;
}

/**
 * The families to choose from, each under what is stored for it. One that was chosen and is not
 * installed stands before them.
 */
export function fontFamilyOptions(
  families: readonly string[],
  current: string,
  texts: FontTexts,
): SearchMenuItem[] {
  const itemOf = (stack: string, label: string, group: string) => ({
    key: stack,
    label,
    group,
    style: { fontFamily: stack },
  });
  const installed = families.map((name) => itemOf(fontStackFor(name), name, texts.installed));
  const isListed = current === '' || installed.some(({ key }) => key === current);
  return [
    ...(isListed ? [] : [itemOf(current, primaryFontFamily(current), texts.saved)]),
    { key: '', label: texts.systemDefault, words: 'System default', isParted: true },
    ...installed,
  ];
}
