import './key-value-rows.css';
import { useEffect, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { Input } from './fields.tsx';
import { CloseIcon, PlusIcon } from './named-icons.ts';

export interface KeyValuePair {
  key: string;
  value: string;
}

/** The pairs as a record; those without a name are left out, and of two alike the later one counts. */
export function pairsToRecord(pairs: readonly KeyValuePair[]): Record<string, string> {
  const named = pairs.filter(({ key }) => key.trim() !== '');
  return Object.fromEntries(named.map(({ key, value }) => [key.trim(), value]));
}

export function recordToPairs(record: Readonly<Record<string, string>> = {}): KeyValuePair[] {
  return Object.entries(record).map(([key, value]) => ({ key, value }));
}

export interface KeyValueRowsProps {
  pairs: readonly KeyValuePair[];
  /** Gets the whole new list, also one that is not complete yet. */
  onChange(pairs: KeyValuePair[]): void;
  keyPlaceholder: string;
  valuePlaceholder: string;
  addLabel: string;
  /** The values are shown as dots. */
  isSecret?: boolean;
}

/** Names and their values: variables, headers. */
export function KeyValueRows(props: KeyValueRowsProps) {
  const { pairs, onChange, keyPlaceholder, valuePlaceholder, addLabel, isSecret = false } = props;
  const { t } = useTranslator();
  const rows = useRef<HTMLDivElement>(null);

  // After a row is added, its name gets the focus; after one is removed, the neighbour.
  const focusNext = useRef<number>(undefined);
  useEffect(() => {
    const index = focusNext.current;
    focusNext.current = undefined;
    if (index === undefined) return;
    const names = rows.current?.querySelectorAll<HTMLElement>('.kv-key');
    const next = names?.[Math.min(index, names.length - 1)];
    (next ?? rows.current?.querySelector<HTMLElement>('.kv-add'))?.focus();
  });

  const edit = (index: number, change: Partial<KeyValuePair>) =>
    onChange(pairs.map((pair, at) => (at === index ? { ...pair, ...change } : pair)));
  return (
    <div ref={rows} className="key-value-rows">
      {pairs.map(({ key, value }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place; names may be alike
        <div key={index} className="key-value-row">
          <Input
            className="kv-key"
            value={key}
            placeholder={keyPlaceholder}
            aria-label={keyPlaceholder}
            onChange={(event) => edit(index, { key: event.target.value })}
          />
          <Input
            className="kv-value"
            type={isSecret ? 'password' : 'text'}
            autoComplete="off"
            value={value}
            placeholder={valuePlaceholder}
            aria-label={valuePlaceholder}
            onChange={(event) => edit(index, { value: event.target.value })}
          />
          <TooltipButton
            // Anew when rows have moved: a double click must not remove the next one, too.
            key={pairs.length}
            className="kv-remove"
            tooltip={t('extensions.mcp.removeRow')}
            onClick={() => {
              focusNext.current = index;
              onChange(pairs.filter((_, at) => at !== index));
            }}
          >
            <CloseIcon size={14} />
          </TooltipButton>
        </div>
      ))}
      <button
        type="button"
        className={joinClassNames('kv-add', pairs.length === 0 && 'is-first')}
        onClick={() => {
          focusNext.current = pairs.length;
          onChange([...pairs, { key: '', value: '' }]);
        }}
      >
        <PlusIcon size={14} />
        {addLabel}
      </button>
    </div>
  );
}
