import './search-select.css';
import { type CSSProperties, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ChevronDownIcon } from './icons.tsx';
import { CheckIcon } from './named-icons.ts';
import { type PickItem, PickList, usePickList } from './pick-list.tsx';
import { ListboxPopup } from './popup.tsx';
import { SearchField } from './search-field.tsx';

export interface SearchSelectItem extends PickItem {
  label: string;
  /** Stands behind the label: another name, or where it comes from. */
  note?: string | undefined;
  /** What a search finds it by, besides these two. */
  words?: string;
  /** How its label is written. */
  style?: CSSProperties;
}

export interface SearchSelectProps {
  /** The key of the chosen item. */
  value: string;
  /** What the trigger shows when the item isn't among the others. */
  fallback?: string;
  items: readonly SearchSelectItem[];
  onChange(key: string): void;
  /** The accessible name. */
  label: string;
  searchLabel: string;
}

const matches = ({ label, note, words, isNote }: SearchSelectItem, wanted: string) =>
  isNote || `${label} ${note ?? ''} ${words ?? ''}`.toLocaleLowerCase().includes(wanted);

/** One choice of so many that one searches them. */
export function SearchSelect(props: SearchSelectProps) {
  const { value, items, onChange, label } = props;
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState('');
  const current = items.find(({ key }) => key === value);
  const wanted = query.trim().toLocaleLowerCase();
  const found = isOpen ? items.filter((item) => matches(item, wanted)) : [];
  const list = usePickList({
    items: found,
    isCircular: true,
    onPick({ key }) {
      setOpen(false);
      if (key !== value) onChange(key);
    },
  });
  const toggle = () => {
    setQuery('');
    list.setActive(value);
    setOpen(!isOpen);
  };
  const shown = current?.label ?? props.fallback ?? value;
  return (
    <ListboxPopup
      open={isOpen}
      onClose={() => setOpen(false)}
      role="dialog"
      label={label}
      align="end"
      initialFocus="input"
      menuClassName="search-select-menu"
      trigger={(ref) => (
        <button
          ref={ref}
          type="button"
          className="settings-menu-select-trigger"
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          aria-label={`${label}: ${shown}`}
          onClick={toggle}
        >
          <span className="truncate" style={current?.style}>
            {shown}
          </span>
          <ChevronDownIcon size={14} />
        </button>
      )}
    >
      <SearchField
        {...list.fieldProps}
        isBare
        value={query}
        placeholder={props.searchLabel}
        onChange={setQuery}
      />
      {found.length === 0 && (
        <p className="menu-note" role="status">
          {t('settings.noResults')}
        </p>
      )}
      <PickList {...list.listProps} label={label}>
        {(item) => (
          <>
            {item.key === value && <CheckIcon size={14} />}
            <span className="truncate" style={item.style}>
              {item.label}
            </span>
            {item.note && <span className="search-select-note truncate">{item.note}</span>}
          </>
        )}
      </PickList>
    </ListboxPopup>
  );
}
