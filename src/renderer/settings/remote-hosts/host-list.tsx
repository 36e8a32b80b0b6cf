/*
 * Draws the paired machines that the parent hands in, and removes one on request. The list itself
 * is not changed here: after a removal `reload` has the parent read it again, and the row goes
 * with the new props. The only state is the key of the machine whose removal was started last,
 * which disables that row's button.
 */
import { useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Badge, Button, Notice, SettingsCard, StatusMark } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { RemoteHostSummary } from '#shared/ipc';
import { legibleName } from '#shared/legible';

/**
 * `hosts` and `problem` together give four views: an error, loading while `hosts` is undefined, an
 * empty list, and the rows.
 */
export interface HostListProps {
  /** Nothing before the first answer. */
  hosts: readonly RemoteHostSummary[] | undefined;
  /** Why they could not be read. */
  problem: string | undefined;
  /**
   * Awaited after a removal, so the row's button stays disabled until the list was read again.
   */
  reload(): Promise<void>;
}

function HostRow({
  host,
  isRemoving,
  onRemove,
}: {
  host: RemoteHostSummary;
  isRemoving: boolean;
  onRemove(): void;
}) {
  const { t } = useTranslator();
  const { connected, transport, url } = host;
  // One text for both the badge and the label of the mark, so the two can't differ.
  const state = t(
    connected ? 'settings.remoteHosts.statusOnline' : 'settings.remoteHosts.statusOffline',
  );
  return (
    <li className="settings-row remote-host">
      <span className="settings-row-mark" aria-hidden="true">
        <StatusMark status={connected ? 'unread' : 'selected'} label={state} />
      </span>
      <div className="settings-row-copy">
        <div className="settings-row-title">
          <bdi className="settings-row-name">{legibleName(host.label)}</bdi>
          <Badge tone={connected ? 'success' : 'neutral'}>{state}</Badge>
        </div>
        <div className="settings-row-detail">
          {transport === 'ssh' && `${t('settings.remoteHosts.transportSsh')} · `}
          <code>{url}</code>
        </div>
        {!connected && (
          <div className="settings-row-detail">
            {t(
              transport === 'ssh'
                ? 'settings.remoteHosts.offlineHintSsh'
                : 'settings.remoteHosts.offlineHint',
            )}
          </div>
        )}
      </div>
      <div className="settings-row-control">
        <Button variant="ghost" className="ends-at-edge" disabled={isRemoving} onClick={onRemove}>
          {t(isRemoving ? 'settings.remoteHosts.removing' : 'settings.remoteHosts.remove')}
        </Button>
      </div>
    </li>
  );
}

/** The machines that were paired, and whether they can be reached. */
export function HostList({ hosts, problem, reload }: HostListProps) {
  const { t } = useTranslator();
  const [removing, setRemoving] = useState<string>();

  // Failures end in a toast and not in a rejection, so the row can call this without waiting for
  // it.
  const remove = async ({ hostKey, label }: RemoteHostSummary) => {
    const { showToast } = useAppStore.getState();
    // Holds one key only. A removal started on another row meanwhile takes the mark over.
    setRemoving(hostKey);
    try {
      await api.removeRemoteHost(hostKey);
      showToast(t('settings.remoteHosts.removed', { label }), { variant: 'info' });
      // The pane's `reload` catches its own failure and shows it as `problem`, so a list that
      // can't be read is not reported as a failed removal.
      await reload();
    } catch (error) {
      const message = messageOf(error);
      showToast(t('settings.remoteHosts.removeFailed', { message }), { variant: 'error' });
    } finally {
      // Clears the mark only if it is still this machine's. If A is being removed and B is
      // started, the end of A finds B here and leaves it.
      setRemoving((now) => (now === hostKey ? undefined : now));
    }
  };

  // A problem comes first, so after a failed reload the error takes the place of the machines that
  // were read before.
  const list = () => {
    if (problem !== undefined) {
      return (
        <Notice tone="error" title={t('settings.remoteHosts.listError')}>
          {problem}
        </Notice>
      );
    }
    // True for both undefined and an empty array; the text below tells them apart, as an empty
    // array is truthy.
    if (!hosts?.length) {
      return (
        <p className="remote-hosts-none" role="status">
          {t(hosts ? 'settings.remoteHosts.empty' : 'settings.remoteHosts.loading')}
        </p>
      );
    }
    return (
      <ul aria-label={t('settings.remoteHosts.title')} aria-busy={removing !== undefined}>
        {hosts.map((host) => (
          <HostRow
            key={host.hostKey}
            host={host}
            isRemoving={removing === host.hostKey}
            onRemove={() => void remove(host)}
          />
        ))}
      </ul>
    );
  };
  return (
    <SettingsCard titleKey="settings.remoteHosts.title" isTitleHidden>
      {list()}
    </SettingsCard>
  );
}
