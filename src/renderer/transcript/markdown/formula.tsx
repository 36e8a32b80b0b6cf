import { renderToString } from 'katex';
import { installTexCopy } from '#renderer/kit';

/** The largest size that a formula may ask for, in widths of a letter: none covers the page. */
const MAX_SIZE = 8;
const MAX_FORMULA_LENGTH = 5000;

installTexCopy();

function draw(tex: string, isBlock: boolean): string | undefined {
  if (tex.length > MAX_FORMULA_LENGTH) return undefined;
  try {
    return renderToString(tex, { displayMode: isBlock, maxSize: MAX_SIZE, strict: false });
  } catch {
    return undefined;
  }
}

/** A formula as it is typeset. One that has a mistake shows as it was written. */
export default function Formula({ tex, isBlock }: { tex: string; isBlock: boolean }) {
  const html = draw(tex, isBlock);
  if (html === undefined) return <code className="math-source">{tex}</code>;
  const className = isBlock ? 'math is-block' : 'math';
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter makes it from known parts
  return <span className={className} dangerouslySetInnerHTML={{ __html: html }} />;
}
