import './list-page.css';
import { type ReactNode, useRef } from 'react';
import type { Icon } from './icons.tsx';
import { useKeptFocus } from './kept-focus.ts';

export interface ListPageProps {
  title: string;
  /** Stands in the margin of the title. */
  icon?: Icon;
  /** Buttons beside the title. */
  actions?: ReactNode;
  description?: string;
  /** A `TabBar` that chooses what is listed. */
  tabs?: ReactNode;
  children: ReactNode;
}

/**
 * A page that lists things, each a `list-page-row`: its mark in the margin, then a head with its
 * title, its state, and what can be done about it.
 */
export function ListPage({
  title,
  icon: Mark,
  actions,
  description,
  tabs,
  children,
}: ListPageProps) {
  const page = useRef<HTMLDivElement>(null);
  // A form that has taken the place of the list was opened by the button at its top.
  useKeptFocus(page, {
    rows: 'li',
    otherwise: () => page.current?.querySelector('button')?.focus(),
  });
  return (
    <div ref={page} className="list-page">
      <header>
        <h1>
          {Mark && <Mark size={17} />}
          {title}
        </h1>
        <div>{actions}</div>
        {description && <p>{description}</p>}
      </header>
      {tabs && <div className="list-page-tabs">{tabs}</div>}
      <div className="list-page-rows">{children}</div>
    </div>
  );
}
