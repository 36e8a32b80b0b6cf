import { Fragment, type ReactNode } from 'react';
import { findTextHits } from '#renderer/transcript';

/** A text in which the words that were searched for are marked. */
export function SearchHighlight({ text, query }: { text: string; query: string }): ReactNode {
  const hits = findTextHits(text, query);
  return (
    <>
      {hits.map(([start, end], index) => (
        <Fragment key={start}>
          {text.slice(hits[index - 1]?.[1] ?? 0, start)}
          <mark className="search-hit">{text.slice(start, end)}</mark>
        </Fragment>
      ))}
      {text.slice(hits.at(-1)?.[1] ?? 0)}
    </>
  );
}
