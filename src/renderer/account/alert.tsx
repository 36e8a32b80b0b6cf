import { useTranslator } from '#renderer/foundation';
import { StatusMark } from '#renderer/kit';

/** Something that has gone wrong, with its mark in the margin. */
export function AccountAlert({ text }: { text: string }) {
  return (
    <p className="account-alert" role="alert">
      <StatusMark status="failed" label={text} showsLabel />
    </p>
  );
}

/** A failure of the account: `error` is a text, or the key of one. */
export function AccountError({ error }: { error: string }) {
  const { find } = useTranslator();
  return error && <AccountAlert text={find(error) ?? error} />;
}
