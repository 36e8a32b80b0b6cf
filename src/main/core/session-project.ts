import type { HostClient } from '#shared/host';
import { trimmed } from '#shared/values';

/** The folder that a session works in; nothing when it has none or cannot be read. */
export async function projectOf(
  host: HostClient | null,
  sessionId: string,
): Promise<string | undefined> {
  const params = { id: sessionId, messageLimit: 1 };
  const answer = await host?.call('session.get', params).catch(() => undefined);
  return trimmed(answer?.session?.projectPath);
}
