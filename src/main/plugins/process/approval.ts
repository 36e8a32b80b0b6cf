import { resolveFsAccess, widenedFsScope, widerPermissions } from '#shared/plugins';
import { record } from '#shared/values';

/** Lists the permissions, hosts and file scopes that a manifest wants beyond the reviewed one. */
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
