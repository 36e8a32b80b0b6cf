/*
 * Draws the form in which one key is created, renamed, moved to another group or deleted, with the
 * fields picked by the kind of edit. The name is held here, the group options and the routing come
 * from useKeyGroups, and both must pass the shared checks before they are handed to onSubmit.
 * Nothing is saved here: the caller does the work, lends its busy flag and takes the form away.
 */
import './key-editor.css';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, DialogActions, Field, Input, Skeleton, useEscape } from '#renderer/kit';
import { type AccountKey, isKeyName, isOfferedRouting, type KeyRouting } from '#shared/account';
import { AccountAlert } from '../alert.tsx';
import { useKeyGroups } from '../state/use-key-groups.ts';
import { KeyGroupSelect } from './key-group-select.tsx';
import { useKeyName } from './use-key-name.ts';

/** The change that is being made, and to which key. */
export type KeyEdit =
  { kind: 'create'; item?: undefined } | { kind: 'rename' | 'group' | 'delete'; item: AccountKey };

export interface KeyEditorProps {
  edit: KeyEdit;
  busy: boolean;
  /**
   * For a creation or a change of group, routing is set by the time this is called. The other
   * kinds hand over whatever is there, and the caller picks what it needs.
   */
  onSubmit(name: string, routing: KeyRouting | undefined): void;
  onCancel(): void;
}

/**
 * Has no entry for a deletion: the form tests for that kind before it looks here.
 */
const HINTS = {
  create: 'accountKeys.createDefaults',
  group: 'accountKeys.groupEditHint',
  rename: 'accountKeys.renameHint',
} as const;

/** Changes one key, in its place. */
export function KeyEditor({ edit: { kind, item }, busy, onSubmit, onCancel }: KeyEditorProps) {
  const { t } = useTranslator();
  const nameOf = useKeyName();
  const form = useRef<HTMLFormElement>(null);
  // Read from the item at mounting only, so the caller must give the form another React key for
  // another edit.
  const [name, setName] = useState(item?.name ?? '');
  const hasName = kind === 'create' || kind === 'rename';
  const hasGroup = kind === 'create' || kind === 'group';
  const groups = useKeyGroups({ isWanted: hasGroup, id: item?.id });
  const { options, routing } = groups;
  // Each half passes when its field isn't shown. A deletion is therefore acceptable at once, while
  // a creation waits until the options are there and the routing is among them.
  const isAcceptable =
    (!hasName || isKeyName(name)) &&
    (!hasGroup || Boolean(options && routing && isOfferedRouting(options, routing)));

  // Escape does nothing during a request, so the form and what was typed are still there if it
  // fails.
  const cancel = () => {
    if (!busy) onCancel();
  };
  useEscape(true, cancel);
  // For a change of group this turns true when the options arrive, which runs the effect again and
  // moves the focus to the select. Where there is a name field it is true from the start, so late
  // options don't pull the focus away from typing.
  const isFillable = hasName || options !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first field may come later
  useEffect(() => {
    // Finds the first match in document order, whatever the order in the selector.
    form.current?.querySelector<HTMLElement>('input, select, button')?.focus();
  }, [isFillable]);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Trimmed only here, so isKeyName has judged the text with its outer spaces.
    if (!busy && isAcceptable) onSubmit(name.trim(), routing);
  };
  return (
    <form ref={form} className="key-editor on-margin" onSubmit={submit}>
      <h4>{t(`accountKeys.${kind}`)}</h4>
      {kind === 'delete' && (
        <>
          <p>{t('accountKeys.deleteConfirm', { name: nameOf(item) })}</p>
          {item.selected && <AccountAlert text={t('accountKeys.deleteSelected')} />}
        </>
      )}
      {hasName && (
        <Field label={t('accountKeys.name')} note={t('accountKeys.nameHint')}>
          <Input
            name="keyName"
            autoComplete="off"
            readOnly={busy}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
      )}
      {hasGroup && groups.hasFailed && (
        <div className="key-editor-failure">
          <AccountAlert text={t('accountKeys.groupsFailed')} />
          <Button size="sm" disabled={busy} onClick={groups.reload}>
            {t('accountKeys.refresh')}
          </Button>
        </div>
      )}
      {hasGroup && !groups.hasFailed && !options && (
        <Skeleton lines={2} label={t('common.loading')} />
      )}
      {options && routing && (
        <KeyGroupSelect options={options} value={routing} busy={busy} onChange={groups.choose} />
      )}
      <DialogActions aside={kind !== 'delete' && t(HINTS[kind])}>
        <Button variant="ghost" disabled={busy} onClick={onCancel}>
          {t('accountKeys.cancel')}
        </Button>
        <Button
          variant={kind === 'delete' ? 'danger' : 'primary'}
          type="submit"
          busy={busy}
          disabled={!isAcceptable}
        >
          {t(kind === 'delete' ? 'accountKeys.confirmDelete' : 'accountKeys.save')}
        </Button>
      </DialogActions>
    </form>
  );
}
