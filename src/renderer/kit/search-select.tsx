import './search-select.css';
import { useState } from 'react';
import { SearchMenu, type SearchMenuItem } from './search-menu.tsx';
import { SelectButton } from './select-button.tsx';

export interface SearchSelectProps {
  /** The key of the chosen item. */
  value: string;
  /** The button's text when the chosen item isn't among the others. */
  fallback?: string;
  items: readonly SearchMenuItem[];
  onChange(key: string): void;
  /** The accessible name. */
  label: string;
  searchLabel: string;
}

/** One choice of so many that one searches them. */
export function SearchSelect(props: SearchSelectProps) {
  const { value, items, onChange, label, searchLabel } = props;
  const [isOpen, setOpen] = useState(false);
  const current = items.find(({ key }) => key === value);
  return (
    <SearchMenu
      label={label}
      searchLabel={searchLabel}
      menuClassName="search-select-menu"
      items={items}
      current={value}
      open={isOpen}
      onToggle={setOpen}
      onPick={(key) => {
        setOpen(false);
        if (key !== value) onChange(key);
      }}
      trigger={(ref, toggle) => (
        <SelectButton
          ref={ref}
          label={label}
          value={current?.label ?? props.fallback ?? value}
          valueStyle={current?.style}
          isOpen={isOpen}
          opens="dialog"
          onClick={toggle}
        />
      )}
    />
  );
}
