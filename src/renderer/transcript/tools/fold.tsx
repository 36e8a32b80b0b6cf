import './fold.css';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames } from '#renderer/kit';

/** How near its end a growing text has to be to be kept there, in pixels. */
const NEAR_END = 40;

interface FoldProps {
  /** True while the text grows: the end stays in view, and the rest can be scrolled to. */
  isLive?: boolean;
  /** Lines that are drawn only when the user wants to see them all. */
  moreLines?: number;
  children(isWhole: boolean): ReactNode;
}

/** Folds long content after its beginning, and says how much more there is. */
export function Fold({ isLive = false, moreLines = 0, children }: FoldProps) {
  const { t } = useTranslator();
  const box = useRef<HTMLDivElement>(null);
  const [isWhole, setWhole] = useState(false);
  const [hiddenLines, setHiddenLines] = useState(0);

  useLayoutEffect(() => {
    const element = box.current;
    const content = element?.firstElementChild;
    if (!element || !content || isWhole) return;
    let height = element.scrollHeight;
    const measure = () => {
      const { scrollTop, scrollHeight, clientHeight } = element;
      if (isLive && height - scrollTop - clientHeight <= NEAR_END) element.scrollTop = scrollHeight;
      height = scrollHeight;
      const hidden = scrollHeight - clientHeight;
      const line = Number.parseFloat(getComputedStyle(element).lineHeight);
      setHiddenLines(hidden > 1 ? Math.ceil(hidden / line) : 0);
    };
    measure();
    if (isLive) element.scrollTop = element.scrollHeight;
    const sizes = new ResizeObserver(measure);
    sizes.observe(content);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [isLive, isWhole]);

  const count = hiddenLines + moreLines;
  const isCut = count > 0 && !isWhole;
  return (
    <div className={joinClassNames('fold', isWhole && 'is-whole', isLive && 'is-live')}>
      <div ref={box} className={joinClassNames('fold-box', isCut && 'is-cut')}>
        {children(isWhole)}
      </div>
      {(isCut || isWhole) && !isLive && (
        <button type="button" className="fold-more" onClick={() => setWhole(!isWhole)}>
          {t(isWhole ? 'chat.subagentTaskCollapse' : 'chat.subagentTaskExpand')}
          {isCut && (
            <span className="fold-count tabular">{t('chat.toolBlockMore', { count })}</span>
          )}
        </button>
      )}
    </div>
  );
}
