import type { PluginRecord } from '#shared/ipc';
import { openDialog } from './page-state.ts';
import { sortPermissions } from './permissions.tsx';

/** A version that can be installed. */
interface Offer {
  id: string;
  name: string;
  version: string;
  permissions: readonly string[];
}

/** Opens the review of what a version may do. Beside an installed one, it says what is new. */
export function queueInstall(offer: Offer, installed: PluginRecord | undefined): void {
  const { id, name, version } = offer;
  const { permissions: granted = [], updateAvailable } = installed ?? {};
  // More of a permission that it has, such as files in another folder, is new, too.
  const wider = updateAvailable?.version === version ? (updateAvailable.permissionDiff ?? []) : [];
  const isNew = (permission: string) => !granted.includes(permission) || wider.includes(permission);
  const permissions = sortPermissions([...offer.permissions, ...wider]);
  const newPermissions = installed ? permissions.filter(isNew) : [];
  openDialog({
    kind: 'install',
    pendingInstall: { id, name, version, permissions, newPermissions },
  });
}
