/*
 * Collects the facts about a start and puts them on the clipboard as text. The caller brings
 * phase, wait and the part reported down; the rest is read here from bridge, translator, store and
 * main process. The formatter works on its argument alone, so it can be tested without them.
 */
import { api, translator, windowBridge } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { HostStatus } from '#shared/ipc';

export interface StartupDiagnostics {
  phase: string;
  elapsedMs: number;
  platform: string;
  locale?: string | undefined;
  appVersion?: string | undefined;
  error?: string | null;
  down?: HostStatus | undefined;
}

/** The facts that help with a start that fails. English, as the logs are. */
export function formatStartupDiagnostics(facts: StartupDiagnostics): string {
  const { phase, elapsedMs, platform, locale, appVersion, error, down } = facts;
  // Appears only behind a component: a message without one still reads "none".
  const reason = down?.message ? ` (${down.message})` : '';
  return [
    'Wexa-Desktop startup diagnostics',
    `phase: ${phase}`,
    `waited: ${Math.round(elapsedMs / 1000)}s`,
    `platform: ${platform}`,
    `locale: ${locale || 'unknown'}`,
    `app version: ${appVersion || 'unknown'}`,
    `last startup error: ${error || 'none'}`,
    `reported down: ${down?.component ? `${down.component}${reason}` : 'none'}`,
  ].join('\n');
}

const VERSION_WAIT_MS = 2000;

/** The main process may be the part that does not answer, so the wait for it is short. */
async function appVersion(): Promise<string | undefined> {
  const known = useAppStore.getState().version?.version;
  if (known) return known;
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, VERSION_WAIT_MS));
  // A failed request counts as no answer, so the race can't reject, not even when the failure
  // comes after the wait is over.
  const answer = api.getVersion().catch(() => undefined);
  return (await Promise.race([answer, late]))?.version;
}

export async function copyStartupDiagnostics(
  start: Pick<StartupDiagnostics, 'phase' | 'elapsedMs' | 'down'>,
): Promise<void> {
  const text = formatStartupDiagnostics({
    ...start,
    platform: windowBridge()?.platform ?? 'unknown',
    locale: translator.language,
    appVersion: await appVersion(),
    error: useAppStore.getState().error,
  });
  // A refusal by the clipboard rejects, and the caller has to handle it.
  await navigator.clipboard.writeText(text);
}
