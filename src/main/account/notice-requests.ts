import { type IpcRegistrar, readText } from '#main/core';
import { TESSARY_ORIGIN } from '#shared/models';
import { record } from '#shared/values';

const TIMEOUT_MS = 10_000;
const MAX_LENGTH = 100_000;
/** A letter takes up to six bytes in JSON, and there is a little around the text. */
const MAX_ANSWER_BYTES = 6 * MAX_LENGTH + 10_000;

/** The service's announcement to everybody; an empty text when there is none. */
async function fetchPlatformNotice(): Promise<string> {
  const response = await fetch(new URL('/api/notice', TESSARY_ORIGIN), {
    headers: { accept: 'application/json' },
    credentials: 'omit',
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error('Platform notice request failed');
  }
  const answer = record(JSON.parse(await readText(response, MAX_ANSWER_BYTES)));
  const notice = answer?.data;
  if (answer?.success !== true || typeof notice !== 'string' || notice.length > MAX_LENGTH) {
    throw new Error('Invalid platform notice response');
  }
  return notice.trim();
}

export function registerPlatformNoticeIpc(
  registrar: Pick<IpcRegistrar, 'handleWithEvent' | 'assertMainWindowSender'>,
): void {
  let isPresented = false;
  /** The one that is on its way. */
  let request: Promise<string> | undefined;

  registrar.handleWithEvent('platformNotice', async (sender) => {
    registrar.assertMainWindowSender(sender);
    request ??= fetchPlatformNotice().finally(() => {
      request = undefined;
    });
    return { content: await request, autoOpen: !isPresented };
  });
  registrar.handleWithEvent('platformNoticePresented', (sender) => {
    registrar.assertMainWindowSender(sender);
    isPresented = true;
  });
}
