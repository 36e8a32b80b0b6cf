/*
 * Draws a row of tabs and reports selecting and closing to the caller, which owns both `tabs` and
 * `active`. One key handler on the tab list serves all tabs: it finds the focused one by its
 * position among the rendered elements, so these must stay in the order of `tabs`. Only the active
 * tab is in the Tab order; the arrow keys, Home and End reach the others.
 */
import './tab-bar.css';
import type { KeyboardEvent } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { CloseIcon } from './named-icons.ts';

export interface Tab {
  id: string;
  label: string;
  icon?: Icon;
  /** How many things it shows. */
  count?: number | undefined;
  /** The element ids of the tab, and of the panel that it shows. */
  elementId?: string;
  controls?: string;
}

export interface TabBarProps {
  tabs: readonly Tab[];
  active: string;
  /** The accessible name. */
  label: string;
  onSelect(id: string): void;
  /** Lets tabs be closed; `closeLabel` names the button. */
  onClose?(id: string): void;
  closeLabel?: string;
}

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/** Tabs over the panel that they show. The arrows go from tab to tab, and Delete closes one. */
export function TabBar({ tabs, active, label, onSelect, onClose, closeLabel }: TabBarProps) {
  const { t } = useTranslator();
  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const elements = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
    // A close button has no tab role, so a key pressed on it gives -1 and the handler stops at the
    // missing tab.
    const index = elements.indexOf(event.target as HTMLElement);
    const current = tabs[index];
    if (!current) return;
    if (event.key === 'Delete') return onClose?.(current.id);
    const ends: Record<string, number> = { Home: 0, End: tabs.length - 1 };
    const step = STEPS[event.key];
    // Adding the length keeps the remainder from going negative: with three tabs, ArrowLeft on the
    // first gives (0 - 1 + 3) % 3 = 2, the last.
    const next = step ? (index + step + tabs.length) % tabs.length : ends[event.key];
    const tab = next === undefined ? undefined : tabs[next];
    if (!tab || next === undefined) return;
    // Reached only when there is a tab to go to, so other keys keep their default action.
    event.preventDefault();
    elements[next]?.focus();
    onSelect(tab.id);
  };
  return (
    <div className="tab-bar" role="tablist" aria-label={label} onKeyDown={handleKey}>
      {tabs.map(({ id, label: name, icon: Icon, count, elementId, controls }) => (
        <span key={id} className={joinClassNames('tab', id === active && 'active')}>
          <button
            type="button"
            role="tab"
            id={elementId}
            aria-selected={id === active}
            aria-controls={controls}
            tabIndex={id === active ? 0 : -1}
            onClick={() => onSelect(id)}
          >
            {Icon && <Icon size={14} />}
            <span className="truncate">{name}</span>
            {count !== undefined && <span className="tab-count tabular">{count}</span>}
          </button>
          {onClose && (
            <button
              type="button"
              className="tab-close"
              tabIndex={-1}
              aria-label={t('common.labelled', {
                label: closeLabel ?? t('common.close'),
                value: name,
              })}
              onClick={() => onClose(id)}
            >
              <CloseIcon size={12} />
            </button>
          )}
        </span>
      ))}
    </div>
  );
}
