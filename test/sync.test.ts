/*
 * Plays one story on two devices that share an append-only vault: the other device makes a change
 * and syncs, then the whole application syncs and is checked through its page. Settings and a
 * skill arrive directly, whereas a plugin waits for an approval. Each round needs this order,
 * since the application can only fetch what the other device has already synced.
 */
import { afterAll, expect, it, vi } from 'vitest';
import { createFileFetches } from '#main/markets';
import type { ConfigSyncState } from '#shared/host';
import { IPC } from '#shared/ipc';
import {
  connectionTo,
  endAll,
  joinVault,
  later,
  PASSWORD,
  server,
  startDevice,
} from '#test/sync-devices';
import { removeServers } from '#test/webdav-servers';
import { startWholeApplication } from '#test/whole-application';

afterAll(async () => {
  await endAll();
  removeServers();
});

it('shows in the open window what another device has changed', async () => {
  const connection = connectionTo(await server('webdav-server'), 'appendOnly');
  const other = startDevice();
  await joinVault(other, connection);

  // Its instructions lie in the home folder.
  const whole = await startWholeApplication((folder) => {
    process.env.HOME = folder;
    return {};
  });
  later(whole.end);
  // The call is built as source text and run in the page, so arguments must survive JSON:
  // `skillList` with `{}` ends in `,{})`.
  const invoke = (key: keyof typeof IPC.invoke, ...args: unknown[]) =>
    whole.page.evaluate(
      `wexaDesktop.invoke(${[IPC.invoke[key], ...args].map((arg) => JSON.stringify(arg)).join()})`,
    );
  const configured = { ...connection, backupPassword: PASSWORD };
  expect(await invoke('configSyncConfigure', configured)).toMatchObject({ ok: true });
  expect(await invoke('configSyncSyncNow')).toMatchObject({ ok: true });

  await other.call('settings.set', { theme: 'dark', language: 'de' });
  await other.call('skills.create', {
    skill: { id: 'tidy', name: 'Tidy', description: 'Tidies', body: 'Tidy up.' },
  });
  await other.call('configSync.syncNow');
  await invoke('configSyncSyncNow');
  // The page may apply the settings only after the sync has answered, so its attributes are
  // polled.
  await vi.waitFor(async () => {
    const [theme, language] = (await whole.page.evaluate(
      '[document.documentElement.dataset.theme, document.documentElement.lang]',
    )) as string[];
    expect([theme, language]).toEqual(['dark', 'de']);
  });
  expect(await invoke('skillList', {})).toMatchObject({ data: { skills: [{ id: 'tidy' }] } });

  // A plugin comes from the market, once the user wants it here, too, and without any right.
  const fetches = createFileFetches({
    // Host `h` with path `/p/x` becomes `/hosts/h/p/x` at the local service; a query is dropped.
    fetchPublic(address, init) {
      const { host, pathname } = new URL(address);
      return fetch(`${whole.service.url}/hosts/${host}${pathname}`, init);
    },
  });
  const answered = new Set<unknown>();
  // Must already be running when `market.install` is awaited. The set compares by identity, so a
  // request seen again on a later tick is not started twice.
  const serving = setInterval(() => {
    for (const file of other.told('market.fetch')) {
      if (!answered.has(file)) void fetches.start(other as never, file);
      answered.add(file);
    }
  }, 5);
  later(() => clearInterval(serving));
  await other.call('market.install', { id: 'tessary.notes', grantedPermissions: ['ui.panel'] });
  await other.call('configSync.syncNow');
  const { data } = (await invoke('configSyncSyncNow')) as { data: ConfigSyncState };
  const [approval] = data.pendingApprovals ?? [];
  expect(approval?.label).toContain('tessary.notes');
  const decision = { approvalId: approval?.id, digest: approval?.digest };
  expect(await invoke('configSyncApprove', decision)).toMatchObject({
    data: { pendingApprovals: [] },
  });
  const { plugins = [] } = (await whole.application.children.host?.call('plugins.list')) ?? {};
  // An empty array matches only an empty one, so `ui.panel`, granted on the other device, must not
  // carry over.
  expect(plugins.find(({ id }) => id === 'tessary.notes')).toMatchObject({
    enabled: true,
    permissions: [],
  });
});
