import { describe, expect, it, vi } from 'vitest';
import type { AppSettings } from '#shared/settings';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { createSettingsFollower, registerSettingsIpc } from './index.ts';

const PROXY = { mode: 'custom', url: 'http://proxy:8080' } as const;

/** The requests over stored settings, and what follows them, by name and in order. */
function setUp(stored: AppSettings = {}) {
  const host = createFakeHost({
    'settings.get': () => ({ ...stored }),
    'settings.set': (changes) => ({ ...Object.assign(stored, changes) }),
  });
  const { registrar, invoke } = createRequests();
  const applyNetwork = vi.fn(async (_settings: AppSettings) => {});
  const followed: [what: string, value: unknown][] = [];
  const follower =
    (what: string) =>
    (value: unknown): void => {
      followed.push([what, value]);
    };
  registerSettingsIpc({
    registrar,
    backends: fakeBackends(() => host),
    followSettings: createSettingsFollower({
      desktopShell: {
        applyApplicationMenuSettings: follower('menus'),
        applyDeveloperMode: follower('developer mode'),
        applyKeepAwakeWhileRunning: follower('keep awake'),
        applyPreventScreenSleep: follower('screen'),
      },
      applyNetworkProxyFromAppSettings: applyNetwork,
      reconfigureSidecar: () => Promise.reject(new Error('no sidecar')),
    }),
    testNetworkProxy: async () => ({ ok: true }),
    proxyPassword: { conceal: async (proxy) => proxy, mask: async (proxy) => proxy },
    resolveEffectiveCommandShell: () => Promise.reject(new Error('no shell')),
    platform: 'linux',
  });
  return { stored, host, invoke, applyNetwork, followed };
}

describe('a write of settings', () => {
  it('lets the application follow all settings, not only those written', async () => {
    const { invoke, applyNetwork, followed } = setUp({
      networkProxy: PROXY,
      theme: 'dark',
      updatePreference: 'manual',
    });
    const merged = {
      networkProxy: PROXY,
      theme: 'dark',
      updatePreference: 'manual',
      language: 'de',
    };
    expect(await invoke('settingsSet', { language: 'de' })).toEqual(merged);
    expect(applyNetwork).toHaveBeenCalledWith(merged);
    expect(followed).toEqual([
      ['keep awake', merged],
      ['screen', merged],
      ['menus', merged],
      ['developer mode', merged],
    ]);
  });

  it('is followed only after the one before it', async () => {
    const { invoke, applyNetwork } = setUp();
    const applied: unknown[] = [];
    let goOn = () => {};
    applyNetwork.mockImplementation(async ({ networkProxy }) => {
      if (networkProxy?.mode === 'custom') await new Promise<void>((resolve) => (goOn = resolve));
      applied.push(networkProxy?.mode);
    });
    const writes = [
      invoke('settingsSet', { networkProxy: { ...PROXY } }),
      invoke('settingsSet', { networkProxy: { mode: 'direct' } }),
    ];
    await vi.waitFor(() => expect(applyNetwork).toHaveBeenCalled());
    goOn();
    await Promise.all(writes);
    expect(applied).toEqual(['custom', 'direct']);
  });

  it('is refused whole when a member is wrong', async () => {
    const { invoke, host, followed } = setUp();
    const wrong = { theme: 'dark', keepAwakeWhileRunning: 'yes' as unknown as boolean };
    await expect(invoke('settingsSet', wrong)).rejects.toMatchObject({
      errorCode: 'INVALID_PARAMS',
    });
    expect([host.calls, followed]).toEqual([[], []]);
  });

  it('fails for an unusable proxy only when it changes the proxy', async () => {
    const { invoke, applyNetwork, followed } = setUp({ networkProxy: PROXY });
    applyNetwork.mockRejectedValue(new Error('the proxy is unusable'));
    expect(await invoke('settingsSet', { theme: 'light' })).toMatchObject({ theme: 'light' });
    await expect(invoke('settingsSet', { networkProxy: { ...PROXY } })).rejects.toThrow('unusable');
    expect(followed.filter(([what]) => what === 'menus')).toHaveLength(2);
  });

  it('leaves reports to their own request', async () => {
    const { invoke, stored } = setUp();
    await invoke('settingsSet', { theme: 'light', reporting: true } as AppSettings);
    expect(stored).toEqual({ theme: 'light' });
  });
});

it('makes sure of the members that the application reads', async () => {
  const { invoke } = setUp({ defaultCommandShell: 'zsh' as 'bash' });
  expect(await invoke('settingsGet')).toMatchObject({ defaultCommandShell: 'bash' });
});
