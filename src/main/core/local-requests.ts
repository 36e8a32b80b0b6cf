import type { IncomingMessage } from 'node:http';

/** The names under which requests may reach this machine. */
const LOCAL_NAMES: readonly string[] = ['localhost', '127.0.0.1', '::1', '[::1]'];

/** The header's one value; nothing for a blank one, null for several. */
export function headerOf(request: IncomingMessage, name: string): string | undefined | null {
  const values = request.headersDistinct[name] ?? [];
  return values.length > 1 ? null : values[0]?.trim() || undefined;
}

/** A page of another site may not send anything, by whatever name it has this machine called. */
export function isLocalRequest(request: IncomingMessage): boolean {
  const origin = headerOf(request, 'origin');
  const host = headerOf(request, 'host');
  if (origin === null || host === null) return false;
  if (origin !== undefined) {
    const url = URL.parse(origin);
    if (!url || !/^https?:$/.test(url.protocol) || !LOCAL_NAMES.includes(url.hostname)) {
      return false;
    }
  }
  const name = host?.startsWith('[') ? host.slice(1).split(']')[0] : host?.split(':')[0];
  return name === undefined || LOCAL_NAMES.includes(name);
}
