/*
 * Lists the account's keys page by page and runs the changes that the user makes to them.
 * useAccountKeys holds the list, the error and the revealed key; this component adds which edit is
 * open and where the focus was before it. An edit goes from a button through open to the one
 * KeyEditor, whose submit calls the matching key action and closes the editor only on success.
 * When the session has ended, a sign-in prompt takes the place of the list.
 */
import './keys-section.css';
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslator } from '#renderer/foundation';
import { Button, RefreshIcon, Skeleton } from '#renderer/kit';
import type { AccountKey, KeyRouting } from '#shared/account';
import type { TextKey } from '#shared/texts';
import { AccountAlert } from '../alert.tsx';
import { needsSignIn } from '../state/account-keys.ts';
import type { SubscribedClaim } from '../state/claim.ts';
import { useAccountKeys } from '../state/use-account-keys.ts';
import { useSteadyFocus } from '../use-steady-focus.ts';
import { type KeyEdit, KeyEditor } from './key-editor.tsx';
import { KeyPager } from './key-pager.tsx';
import { KeyRow } from './key-row.tsx';

/**
 * Error codes with a text of their own; any other gets the general failure text.
 */
const ERRORS: Record<string, TextKey> = {
  invalid_key_group: 'accountKeys.groupsFailed',
  invalid_key_name: 'accountKeys.nameHint',
  key_unavailable: 'accountKeys.keyUnavailable',
};

export interface AccountKeysSectionProps {
  autoSelect: SubscribedClaim | undefined;
  /** The session has ended. */
  onLogin(): void;
}

/** The user's API keys. */
export function AccountKeysSection({ autoSelect, onLogin }: AccountKeysSectionProps) {
  const { t } = useTranslator();
  const keys = useAccountKeys(autoSelect);
  const { data, busy, error, notice } = keys;
  const content = useSteadyFocus<HTMLElement>(busy);
  const [edit, setEdit] = useState<KeyEdit>();
  // What had the focus when the editor was opened; null when there is nothing to give back.
  const opener = useRef<Element>(null);
  const refresh = useRef<HTMLButtonElement>(null);
  // True while a request runs or an editor is open. The list's buttons are disabled for that time,
  // so there is one edit at once.
  const isResting = busy || edit !== undefined;

  // Gives the focus back when both the request and the edit are over. It must wait for that
  // render, as a disabled button can't take the focus.
  useEffect(() => {
    if (isResting || !opener.current) return;
    const { current: button } = opener;
    // Cleared first, so that a later reload doesn't move the focus again.
    opener.current = null;
    // After a deletion the button has left the page with its row; the refresh button steps in.
    (button instanceof HTMLElement && button.isConnected ? button : refresh.current)?.focus();
  }, [isResting]);

  const open = (next: KeyEdit) => {
    keys.hide();
    // Must be read before the editor is mounted, because the editor takes the focus.
    opener.current = document.activeElement;
    setEdit(next);
  };
  const submit = async (name: string, routing: KeyRouting | undefined) => {
    if (!edit) return;
    const { kind, item } = edit;
    // A creation has no item; the 0 is never used by it.
    const id = item?.id ?? 0;
    // Builds four functions and calls only the one for this kind. If it doesn't succeed, the
    // editor stays open with its input.
    const isDone = await {
      create: () => keys.create(name, routing),
      rename: () => keys.rename(id, name),
      group: () => keys.changeGroup(id, routing),
      delete: () => keys.remove(id),
    }[kind]();
    // At once: another press on "Save" would make a second key.
    if (isDone) flushSync(() => setEdit(undefined));
  };
  // Gives the editor only to the place it belongs to. With key 7 being renamed, row 7 gets it and
  // the call with undefined gets false; a creation has no id and matches just that call. With no
  // edit at all the ids match too, so the second test is needed. The React key resets the form's
  // name when kind or item changes.
  const editorFor = (item: AccountKey | undefined) =>
    edit?.item?.id === item?.id &&
    edit && (
      <KeyEditor
        key={`${edit.kind} ${item?.id}`}
        edit={edit}
        busy={busy}
        onSubmit={submit}
        onCancel={() => setEdit(undefined)}
      />
    );

  return (
    <section
      ref={content}
      aria-busy={busy}
      className="account-keys"
      aria-label={t('accountKeys.title')}
    >
      <header>
        <div>
          <h3 className="account-caption" tabIndex={-1}>
            {t('accountKeys.title')}
          </h3>
          <p className="account-note">{t('accountKeys.description')}</p>
        </div>
        <Button
          ref={refresh}
          variant="ghost"
          disabled={isResting}
          onClick={() => keys.load(data?.page)}
        >
          <RefreshIcon size={14} />
          {t('accountKeys.refresh')}
        </Button>
        <Button disabled={isResting || !data} onClick={() => open({ kind: 'create' })}>
          {t('accountKeys.create')}
        </Button>
      </header>
      {needsSignIn(error) ? (
        <div className="account-keys-sign-in">
          <p>{t('accountKeys.signInNeeded')}</p>
          <Button variant="primary" onClick={onLogin}>
            {t('accountKeys.signIn')}
          </Button>
        </div>
      ) : (
        <>
          {error && <AccountAlert text={t(ERRORS[error] ?? 'accountKeys.failed')} />}
          <p className="account-keys-notice" role="status">
            {busy && <span className="sr-only">{t('common.loading')}</span>}
            {notice && t(`accountKeys.${notice}`)}
          </p>
          {editorFor(undefined)}
          {busy && !data && <Skeleton lines={3} />}
          {data?.items.length === 0 && <p>{t('accountKeys.empty')}</p>}
          {data && data.items.length > 0 && (
            <ul className="key-list">
              {data.items.map((item) => (
                <KeyRow
                  key={item.id}
                  item={item}
                  revealed={keys.revealed?.id === item.id ? keys.revealed.key : undefined}
                  disabled={isResting}
                  editing={edit?.item?.id === item.id ? edit.kind : undefined}
                  keys={keys}
                  onEdit={open}
                >
                  {editorFor(item)}
                </KeyRow>
              ))}
            </ul>
          )}
          {data && <KeyPager data={data} disabled={isResting} isCounted onLoad={keys.load} />}
        </>
      )}
    </section>
  );
}
