import './code-block.css';
import type { ComponentProps } from 'react';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from '../button.tsx';
import { useCopyFeedback } from '../copy-feedback.ts';
import { joinClassNames } from '../elements.ts';
import { CheckIcon, CopyIcon } from '../named-icons.ts';
import { HighlightedCode } from './highlighted-code.tsx';

export interface CodeBlockProps extends Omit<ComponentProps<'div'>, 'children' | 'lang'> {
  code: string;
  /** The language as the fence names it; empty for plain text. */
  lang: string;
}

/** A code fence of a text. */
export function CodeBlock({ code, lang, className, ...props }: CodeBlockProps) {
  const { t } = useTranslator();
  const { copied, copy } = useCopyFeedback();
  return (
    <div {...props} className={joinClassNames('code-block', className)}>
      <div className="code-block-head">
        <span className="code-block-lang">{lang || 'text'}</span>
        <TooltipButton
          className={joinClassNames('code-copy-btn', copied && 'copied')}
          tooltip={t(copied ? 'chat.copied' : 'chat.copy')}
          ariaLabel={t('chat.copy')}
          onClick={() => void copy(code)}
        >
          {copied ? <CheckIcon size={13} /> : <CopyIcon size={13} />}
        </TooltipButton>
      </div>
      <pre>
        <code>
          <HighlightedCode code={code} lang={lang} />
        </code>
      </pre>
    </div>
  );
}
