import './model-menu.css';
import { type ReactNode, type RefObject, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  CheckIcon,
  ListboxPopup,
  type ListboxPopupProps,
  type PickItem,
  PickList,
  SearchField,
  usePickList,
} from '#renderer/kit';

export interface ModelMenuItem extends PickItem {
  /** A model's id; in plain type when it is words. */
  label: string;
  isPlain?: boolean;
  /** Stays in the list whatever is searched for. */
  isFixed?: boolean;
}

export interface ModelMenuProps extends Pick<ListboxPopupProps, 'align' | 'matchAnchorWidth'> {
  /** The accessible name. */
  label: string;
  items: readonly ModelMenuItem[];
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

/** Models to choose from, by provider, under a field that searches them. */
export function ModelMenu(props: ModelMenuProps) {
  const { label, current, open, onToggle, trigger, align = 'end', matchAnchorWidth } = props;
  return (
    <ListboxPopup
      open={open}
      onClose={() => onToggle(false)}
      role="dialog"
      label={label}
      align={align}
      matchAnchorWidth={matchAnchorWidth}
      initialFocus="input"
      menuClassName="settings-model-menu"
      trigger={(ref) => trigger(ref, () => onToggle(!open))}
    >
      {/* Made anew each time, so that it starts with the current model and nothing searched. */}
      <OpenMenu key={current} {...props} />
    </ListboxPopup>
  );
}

function OpenMenu({ label, items, current, onPick, notes }: ModelMenuProps) {
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  const wanted = query.trim().toLowerCase();
  const found = items.filter(
    ({ group = '', label: name, isFixed }) =>
      isFixed || `${group} ${name}`.toLowerCase().includes(wanted),
  );
  const list = usePickList({
    items: found,
    isCircular: true,
    initial: current,
    onPick: ({ key }) => onPick(key),
  });
  return (
    <>
      <SearchField
        {...list.fieldProps}
        isBare
        value={query}
        placeholder={t('settings.defaultModelSearch')}
        onChange={setQuery}
      />
      {notes}
      {found.every(({ isFixed }) => isFixed) && (
        <p className="settings-model-menu-note">{t('settings.noModelMatches')}</p>
      )}
      <PickList {...list.listProps} label={label}>
        {({ key, label: name, isPlain }) => (
          <>
            {key === current && <CheckIcon size={14} />}
            <span className={isPlain ? 'truncate' : 'model-id truncate'}>{name}</span>
          </>
        )}
      </PickList>
    </>
  );
}
