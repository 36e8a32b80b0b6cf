import './search-menu.css';
import { type CSSProperties, type ReactNode, type RefObject, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { mentions } from '#shared/search';
import { joinClassNames } from './elements.ts';
import { CheckIcon } from './named-icons.ts';
import { type PickItem, PickList, usePickList } from './pick-list.tsx';
import { ListboxPopup, type ListboxPopupProps } from './popup.tsx';
import { SearchField } from './search-field.tsx';

export interface SearchMenuItem extends PickItem {
  label: string;
  /** Stands behind the label: another name, or where it comes from. */
  note?: string | undefined;
  /** Further words that a search finds it by, besides the label, the note and the group. */
  words?: string;
  /** How its label is written. */
  style?: CSSProperties;
  /** Stays in the list whatever is searched for. */
  isFixed?: boolean;
}

export interface SearchMenuProps
  extends Pick<ListboxPopupProps, 'align' | 'matchAnchorWidth' | 'menuClassName'> {
  /** The accessible name. */
  label: string;
  searchLabel: string;
  /** The text for a search that finds nothing. */
  emptyText?: string;
  items: readonly SearchMenuItem[];
  /** The key of what is chosen now. */
  current?: string | undefined;
  onPick(key: string): void;
  open: boolean;
  onToggle(open: boolean): void;
  /** Draws the button, which takes the reference and calls `toggle`. */
  trigger(ref: RefObject<HTMLButtonElement | null>, toggle: () => void): ReactNode;
  /** Above the list: what is still to come, or did not. */
  notes?: ReactNode;
}

/** A menu with a search field, for many choices. */
export function SearchMenu(props: SearchMenuProps) {
  const { label, open, onToggle, trigger, align = 'end', matchAnchorWidth } = props;
  return (
    <ListboxPopup
      open={open}
      onClose={() => onToggle(false)}
      role="dialog"
      label={label}
      align={align}
      matchAnchorWidth={matchAnchorWidth}
      initialFocus="input"
      menuClassName={joinClassNames('search-menu', props.menuClassName)}
      trigger={(ref) => trigger(ref, () => onToggle(!open))}
    >
      <Choices {...props} />
    </ListboxPopup>
  );
}

const isFound = ({ group, label, note, words }: SearchMenuItem, query: string) =>
  mentions([[group, label, note, words].join(' ')], query);

function Choices(props: SearchMenuProps) {
  const { label, items, current, onPick, notes } = props;
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  const found = items.filter((item) => item.isFixed || item.isNote || isFound(item, query));
  const list = usePickList({
    items: found,
    isCircular: true,
    initial: current,
    onPick: ({ key }) => onPick(key),
  });
  const search = (next: string) => {
    const first = items.find((item) => !item.isNote && isFound(item, next));
    setQuery(next);
    // Enter takes what was found, not what always stands above it.
    list.setActive(next.trim() ? first?.key : current);
  };
  return (
    <>
      <SearchField
        {...list.fieldProps}
        isBare
        value={query}
        placeholder={props.searchLabel}
        onChange={search}
      />
      {notes}
      {found.every(({ isFixed }) => isFixed) && (
        <p className="menu-note" role="status">
          {props.emptyText ?? t('settings.noResults')}
        </p>
      )}
      <PickList {...list.listProps} label={label}>
        {(item) => (
          <>
            {item.key === current && <CheckIcon size={14} />}
            <span className="truncate" style={item.style}>
              {item.label}
            </span>
            {item.note && (
              <span className="search-menu-note truncate" title={item.note}>
                {item.note}
              </span>
            )}
          </>
        )}
      </PickList>
    </>
  );
}
