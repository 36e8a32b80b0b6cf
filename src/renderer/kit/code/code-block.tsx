/*
 * Draws a code fence: a head with the language and a copy button, and the code beneath it. The
 * number of lines decides how the code is drawn: up to 500 lines go to HighlightedCode in one
 * piece, while more go through LongCode to CodeLines. The copy button gets `code` as it came in,
 * whichever way is taken.
 */
import './code-block.css';
import { type ComponentProps, type CSSProperties, useMemo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { CopyIconButton } from '../copy-icon-button.tsx';
import { joinClassNames } from '../elements.ts';
import { CodeLines, columnsOf } from './code-sheet.tsx';
import { HighlightedCode } from './highlighted-code.tsx';

export interface CodeBlockProps extends Omit<ComponentProps<'div'>, 'children' | 'lang'> {
  code: string;
  /** The language as the fence names it; empty for plain text. */
  lang: string;
}

/** Code with more lines than this has only those near the window laid out. */
const MAX_LINES = 500;

function LongCode({ lines, lang }: { lines: readonly string[]; lang: string }) {
  // Lines that aren't drawn can't widen the block, so the stylesheet gets the longest length:
  // lines of 3, 80 and 12 characters give 80.
  const columns = useMemo(() => columnsOf(lines), [lines]);
  return (
    <code className="code-block-long" style={{ '--columns': columns } as CSSProperties}>
      <CodeLines lines={lines} language={lang} />
    </code>
  );
}

/** A code fence of a text. */
export function CodeBlock({ code, lang, className, ...props }: CodeBlockProps) {
  const { t } = useTranslator();
  // A line break at the end adds an empty line, so 500 lines that end in one count as 501 and go
  // to LongCode.
  const lines = useMemo(() => code.split('\n'), [code]);
  return (
    <div {...props} className={joinClassNames('code-block', className)}>
      <div className="code-block-head">
        <span className="code-block-lang">{lang || 'text'}</span>
        <CopyIconButton className="code-copy-btn" tooltip={t('chat.copy')} text={code} />
      </div>
      <pre>
        {lines.length > MAX_LINES ? (
          <LongCode lines={lines} lang={lang} />
        ) : (
          <code>
            <HighlightedCode code={code} lang={lang} />
          </code>
        )}
      </pre>
    </div>
  );
}
