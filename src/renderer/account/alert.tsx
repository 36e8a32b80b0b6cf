import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { StatusMark } from '#renderer/kit';
import type { AccountSnapshot } from '#shared/account';

/** Something that has gone wrong, with its mark in the margin. What follows stands below it. */
export function AccountAlert({ text, children }: { text: string; children?: ReactNode }) {
  return (
    <p className="account-alert" role="alert">
      <StatusMark status="failed" label={text} showsLabel />
      {children}
    </p>
  );
}

/** A failure of the account, and its reason where the snapshot knows one. */
export function AccountError(props: {
  /** A text, or the key of one. */
  error: string;
  snapshot: AccountSnapshot | null;
}) {
  const { error, snapshot } = props;
  const { t, find } = useTranslator();
  const reason = snapshot?.loadErrorReason;
  return error && <AccountAlert text={find(error) ?? error}>{reason && t(reason)}</AccountAlert>;
}
