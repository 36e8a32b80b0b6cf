/*
 * Turns the `block` of the surrounding composer into a sentence for the user. It has to be called
 * below a `ComposerProvider`, since `useComposer` throws elsewhere.
 */
import { useTranslator } from '#renderer/foundation';
import { useComposer } from './composer-context.ts';

/** Why the controls of the composer can't be used, in words; nothing while they can. */
export function useBlockedReason(): string | undefined {
  const { t } = useTranslator();
  const { block, session } = useComposer();
  switch (block) {
    case undefined:
      return undefined;
    case 'approval':
      return t('composer.approvalPending');
    case 'native':
      return t('composer.nativeControls');
    case 'native-running':
      return t('chat.nativeSessionBusy');
    case 'read-only': {
      // An undefined session or reason ends up as "Native Wexa session is read-only: continuation
      // unavailable."
      const { readOnlyReason = 'continuation unavailable' } = session ?? {};
      return readOnlyReason === 'platform-provider-required'
        ? t('composer.nativePlatformReadOnly')
        : `Native Wexa session is read-only: ${readOnlyReason}.`;
    }
  }
}
