import { PLUGIN_FS_MODES, type PluginFsPolicy, resolveFsAccess } from './file-policy.ts';
import type { PluginManifest } from './manifest.ts';
import { isNetHostAllowed, parseNetDomains } from './network-policy.ts';

/**
 * The access to files that a policy allows beyond another one, entry by entry, such as
 * "fs.read.scope=docs/*". Patterns are compared as texts: a new one counts, even when an old one
 * covers it.
 */
export function widenedFsScope(approved: PluginFsPolicy, next: PluginFsPolicy): string[] {
  return PLUGIN_FS_MODES.flatMap((mode) => {
    const [before, after] = [approved[mode], next[mode]];
    if (!after) return [];
    if (!before) return [`fs.${mode}`];
    return [
      ...(after.root === before.root ? [] : [`fs.${mode}.root=${after.root}`]),
      ...(after.own && !before.own ? [`fs.${mode}.own`] : []),
      ...after.scope
        .filter((pattern) => !before.scope.includes(pattern))
        .map((pattern) => `fs.${mode}.scope=${pattern}`),
    ];
  });
}

type Access = Pick<PluginManifest, 'permissions' | 'fs' | 'net'>;

/** The hosts that a plugin may reach. */
export const netDomainsOf = ({ net }: Pick<Access, 'net'>): string[] => {
  const parsed = parseNetDomains(net?.domains);
  return parsed.ok ? parsed.domains : [];
};

/**
 * The permissions of which a new version of a plugin wants more than the one before: new ones, and
 * those that now reach other files or hosts.
 */
export function widerPermissions(before: Access, after: Access): string[] {
  const [old, next] = [resolveFsAccess(before), resolveFsAccess(after)];
  const added = next.permissions.filter((name) => !old.permissions.includes(name));
  const files = widenedFsScope(old.policy, next.policy).map((entry) =>
    entry.split('.', 2).join('.'),
  );
  const known = netDomainsOf(before);
  const reachesOtherHosts = netDomainsOf(after).some((domain) =>
    domain.startsWith('*.') ? !known.includes(domain) : !isNetHostAllowed(domain, known),
  );
  const network = reachesOtherHosts
    ? next.permissions.filter((name) => name.startsWith('net.') || name === 'mcp.server.remote')
    : [];
  return [...new Set([...added, ...files, ...network])];
}
