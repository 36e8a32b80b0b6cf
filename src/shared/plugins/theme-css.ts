import { scanCss } from './css-scan.ts';

export const THEME_CSS_MAX_BYTES = 256 * 1024;

/**
 * The URL of an asset that a theme refers to; nothing when the theme may not use it. Asked twice for
 * the same target, it answers the same.
 */
export type ThemeAssetResolver = (target: string) => string | undefined;

/** Browsers skip these in front of an address. */
const isData = (target: string) => /^[\0- ]*data:/i.test(target);

/**
 * Makes the sheet of a plugin's theme fit for the main window: it fetches nothing but the theme's own
 * assets, whose references are replaced by their URLs. The page has to write it as text, not as markup.
 */
export function sanitizeThemeCss(
  raw: string,
  {
    resolve = () => undefined,
    maxBytes = THEME_CSS_MAX_BYTES,
  }: {
    resolve?: ThemeAssetResolver;
    maxBytes?: number;
  } = {},
): { ok: true; css: string } | { ok: false; error: string } {
  const css = raw.replace(/^\uFEFF/, '');
  const fail = (error: string) => ({ ok: false as const, error: `theme css ${error}` });
  const bytes = new TextEncoder().encode(css).length;
  if (bytes > maxBytes) return fail(`exceeds ${maxBytes} bytes (${bytes})`);
  if (css.trim() === '') return fail('is empty');

  const { code, references, isMalformed } = scanCss(css);
  if (/@import(?!\w)/i.test(code)) return fail('must not use @import');
  if (/<\/?\s*style|<!--/i.test(code)) return fail('must not contain markup');
  if (/javascript\s*:|expression\s*\(/i.test(code)) {
    return fail('must not contain script expressions');
  }

  let clean = '';
  let done = 0;
  for (const { start, end, isBare, ...reference } of references) {
    if (isData(reference.target)) continue;
    const target = reference.target.trim();
    const url = resolve(target);
    if (url === undefined) {
      return fail(`may only reference data: urls or declared assets (found "${target}")`);
    }
    const text = JSON.stringify(url);
    clean += css.slice(done, start) + (isBare ? text : `url(${text})`);
    done = end;
  }
  if (isMalformed) return fail('contains a malformed url() reference');
  return { ok: true, css: (clean + css.slice(done)).trim() };
}
