import { loggableUrl } from '#shared/network';
import { isNetSocketUrlAllowed, isNetUrlAllowed, parseNetDomains } from '#shared/plugins';
import { record, stringOf } from '#shared/values';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { denied } from '../api-error.ts';
import type { HostCall } from '../handler.ts';

/** The hosts that a plugin's manifest names. */
export function netDomains({ manifest }: LoadedPlugin): string[] {
  const parsed = parseNetDomains(manifest.net?.domains);
  return parsed.ok ? parsed.domains : [];
}

/** Refuses what leads to a host that the plugin's manifest does not name. */
export function assertEgress(
  call: Pick<HostCall, 'run' | 'audit'>,
  url: string,
  kind: 'request' | 'socket' = 'request',
): void {
  const domains = netDomains(call.run);
  const isAllowed = kind === 'socket' ? isNetSocketUrlAllowed : isNetUrlAllowed;
  if (isAllowed(url, domains)) return;
  call.audit({ ok: false, errorCode: 'PERMISSION_DENIED', url: loggableUrl(url) });
  const host = URL.parse(url)?.hostname || url;
  throw denied(
    domains.length > 0
      ? `host not in manifest.net.domains: ${host}`
      : `plugin declares no manifest.net.domains; ${host} is unreachable`,
  );
}

/** The headers of a request. "Host" is left out: it could name another site than the address. */
export function headersOf(given: unknown): Headers {
  const headers = new Headers();
  for (const [name, value] of Object.entries(record(given) ?? {})) {
    if (value !== undefined && value !== null) headers.append(name, stringOf(value));
  }
  headers.delete('host');
  return headers;
}
