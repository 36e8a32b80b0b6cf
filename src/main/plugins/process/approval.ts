import { resolveFsAccess, widenedFsScope, widerPermissions } from '#shared/plugins';
import { record } from '#shared/values';

/** What a manifest asks for beyond the reviewed one: permissions, hosts, and files by their scopes. */
export function requestedBeyond(reviewed: object, raw: unknown): string[] {
  const next = record(raw) ?? {};
  const before = resolveFsAccess(reviewed);
  const scopes = widenedFsScope(before.policy, resolveFsAccess(next).policy);
  const permissions = widerPermissions(reviewed, next).filter(
    // The scopes say more about files.
    (name) => !name.startsWith('fs.') || !before.permissions.includes(name),
  );
  return [...new Set([...permissions, ...scopes])];
}
