import './list-page.css';
import type { ReactNode } from 'react';

export interface ListPageProps {
  title: string;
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
export function ListPage({ title, actions, description, tabs, children }: ListPageProps) {
  return (
    <div className="list-page">
      <header>
        <h1>{title}</h1>
        <div>{actions}</div>
        {description && <p>{description}</p>}
      </header>
      {tabs && <div className="list-page-tabs">{tabs}</div>}
      <div className="list-page-rows">{children}</div>
    </div>
  );
}
