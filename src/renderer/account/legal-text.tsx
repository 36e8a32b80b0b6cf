import { useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import type { AccountPolicy } from '#shared/account';
import type { RunAccountAction } from './state/platform-account.ts';

/** A text that one agrees to. Each time it is asked for, it is another object. */
interface LegalText {
  text: string;
}

/** The legal text that is being read, if any. */
export function useLegalText(run: RunAccountAction) {
  const [shown, setShown] = useState<LegalText>();
  return {
    shown,
    show: (policy: AccountPolicy) =>
      run(async (api) => {
        const result = await api.legal(policy);
        if (result.ok) setShown({ text: result.value });
        return result;
      }),
    close: () => setShown(undefined),
  };
}

export interface LegalLinksProps {
  busy: boolean;
  onShow(policy: AccountPolicy): void;
}

export function LegalLinks({ busy, onShow }: LegalLinksProps) {
  const { t } = useTranslator();
  return (
    <div className="account-auth-legal">
      <Button variant="ghost" size="sm" disabled={busy} onClick={() => onShow('agreement')}>
        {t('account.agreement')}
      </Button>
      <Button variant="ghost" size="sm" disabled={busy} onClick={() => onShow('privacy')}>
        {t('account.privacy')}
      </Button>
    </div>
  );
}

/** Takes the keyboard: it stands below the form, where a small window doesn't reach. */
export function LegalDocument({ legal, onClose }: { legal: LegalText; onClose(): void }) {
  const { t } = useTranslator();
  const page = useRef<HTMLPreElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: also when it is asked for again
  useEffect(() => page.current?.focus(), [legal]);
  return (
    <section className="account-auth-document">
      <Button size="sm" onClick={onClose}>
        {t('account.close')}
      </Button>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls */}
      <pre ref={page} tabIndex={0}>
        {legal.text}
      </pre>
    </section>
  );
}
