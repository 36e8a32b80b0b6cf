/*
 * Draws one key as a list item, with its status, its expiry and the buttons that act on it. It
 * holds no state: what is revealed, edited or disabled comes in as props. Revealing, copying and
 * using go straight to the key actions by id, while a press on an edit button only reports the
 * kind and the item to onEdit. The caller then passes the editor back as children, so that it
 * opens inside the row.
 */
import { Route } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  CheckIcon,
  CopyIcon,
  DeleteIcon,
  EditIcon,
  HideIcon,
  type Icon,
  joinClassNames,
  ShowIcon,
  scaledIcon,
  TooltipButton,
} from '#renderer/kit';
import type { AccountKey } from '#shared/account';
import type { KeyActions } from '../state/account-keys.ts';
import type { KeyEdit } from './key-editor.tsx';
import { useKeyName } from './use-key-name.ts';

/**
 * Made once, outside the component: a new component type on each render would make React mount the
 * icon anew.
 */
const GroupIcon = scaledIcon(Route);

/**
 * The buttons appear in this order. A creation is left out, as it has no item and so no row.
 */
const EDITS: { kind: Exclude<KeyEdit['kind'], 'create'>; icon: Icon }[] = [
  { kind: 'group', icon: GroupIcon },
  { kind: 'rename', icon: EditIcon },
  { kind: 'delete', icon: DeleteIcon },
];

/**
 * Sixteen dots whatever the key is, so they tell nothing about its length. They stay in place when
 * the key is shown, since the real text gets an element of its own, and are then hidden from
 * screen readers.
 */
const HIDDEN_KEY = '•'.repeat(16);

export interface KeyRowProps {
  item: AccountKey;
  /** The key itself, while it is shown. */
  revealed: string | undefined;
  /**
   * Stops every button of the row, not only those of the edit.
   */
  disabled: boolean;
  /** The change that the row's editor makes. The editor is then the children. */
  editing: KeyEdit['kind'] | undefined;
  keys: KeyActions;
  onEdit(edit: KeyEdit): void;
  children: ReactNode;
}

export function KeyRow(props: KeyRowProps) {
  const { item, revealed, disabled, editing, keys, onEdit, children } = props;
  const { t, language } = useTranslator();
  // A null expiresAt means that the key doesn't expire. Otherwise it counts seconds while Date
  // wants milliseconds, so 1700000000 is passed as 1700000000000.
  const { id, group, status, expiresAt, usable, selected } = item;
  // Also goes into the label of each icon button, so that a screen reader can tell the same button
  // in two rows apart.
  const name = useKeyName()(item);
  // Only undefined counts as hidden.
  const isRevealed = revealed !== undefined;
  // Names what the press will do, not the present state: "hide" while the key is shown.
  const reveal = t(isRevealed ? 'accountKeys.hide' : 'accountKeys.reveal');
  return (
    <li className={joinClassNames('key-row', editing && 'is-edited')} aria-label={name}>
      {selected && <CheckIcon size={14} className="key-row-mark" />}
      <div className="key-row-name">
        <h4 className="truncate">{name}</h4>
        <p className="truncate">
          {t('account.group')} {group || t('account.none')} · {t(`accountKeys.status.${status}`)}
        </p>
      </div>
      <code className="key-row-hidden" aria-hidden={isRevealed}>
        {HIDDEN_KEY}
      </code>
      <div className="key-row-actions">
        <TooltipButton
          className="icon-btn"
          tooltip={reveal}
          ariaLabel={t('common.labelled', { label: reveal, value: name })}
          disabled={disabled}
          onClick={() => (isRevealed ? keys.hide() : keys.reveal(id))}
        >
          {isRevealed ? <HideIcon /> : <ShowIcon />}
        </TooltipButton>
        <TooltipButton
          className="icon-btn"
          tooltip={t('accountKeys.copy')}
          ariaLabel={t('common.labelled', { label: t('accountKeys.copy'), value: name })}
          disabled={disabled}
          onClick={() => keys.copy(id)}
        >
          <CopyIcon />
        </TooltipButton>
      </div>
      <div className="key-row-expiry">
        <p>{t('accountKeys.expiresAt')}</p>
        <p className="tabular">
          {expiresAt === null
            ? t('accountKeys.noExpiry')
            : new Date(expiresAt * 1000).toLocaleString(language, {
                year: 'numeric',
                month: '2-digit',
                day: '2-digit',
                hour: '2-digit',
                minute: '2-digit',
              })}
        </p>
      </div>
      <div className="key-row-actions">
        {EDITS.map(({ kind, icon: EditKindIcon }) => (
          <TooltipButton
            key={kind}
            className="icon-btn"
            tooltip={t(`accountKeys.${kind}`)}
            ariaLabel={t('common.labelled', { label: t(`accountKeys.${kind}`), value: name })}
            aria-pressed={kind === editing}
            disabled={disabled}
            onClick={() => onEdit({ kind, item })}
          >
            <EditKindIcon />
          </TooltipButton>
        ))}
      </div>
      <Button
        variant={selected ? 'ghost' : 'secondary'}
        disabled={disabled || selected || !usable}
        onClick={() => keys.use(id)}
      >
        {t(selected ? 'accountKeys.selected' : 'accountKeys.use')}
      </Button>
      {isRevealed && <code className="key-row-revealed">{revealed}</code>}
      {children}
    </li>
  );
}
