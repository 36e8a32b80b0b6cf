import { useEffect, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { McpServerRecord } from '#shared/host';
import { type Entry, saySuccess } from '../capabilities/use-capability-data.ts';

/** Long enough to find a browser. */
const ADDRESS_MS = 60_000;

/** For somebody whose browser did not open: they can go there by themselves. */
const offerAddress = (url: string) =>
  useAppStore.getState().showToast(translator.t('settings.vendorBrowserFailed'), {
    duration: ADDRESS_MS,
    action: {
      label: translator.t('settings.vendorCopyLink'),
      run: () => void navigator.clipboard.writeText(url).catch(showErrorToast),
    },
  });

/** Signs the user in to one server at a time, in the browser. */
export function useSignIn() {
  const [key, setKey] = useState<string>();
  const current = useRef<{ loginId?: string; end(): void }>(undefined);
  useEffect(() => () => current.current?.end(), []);

  async function authorizeMcpServer({ key: wanted, item, place }: Entry<McpServerRecord>) {
    if (current.current) return;
    const fail = (message = '') =>
      useAppStore.getState().showToast(message || translator.t('extensions.mcp.authFailed'), {
        variant: 'error',
      });
    const stop = api.onMcpOAuth((event) => {
      const { loginId } = login;
      if (event.serverId !== item.id || (loginId && event.loginId !== loginId)) return;
      if (event.kind === 'progress') return;
      if (event.kind === 'authUrl') {
        if (!event.opened) offerAddress(event.url);
        return;
      }
      login.end();
      if (event.kind === 'error') fail(event.message);
      if (event.kind === 'done') {
        saySuccess('extensions.mcp.authReady', { count: event.status.toolCount });
      }
    });
    const login: { loginId?: string; end(): void } = {
      end() {
        stop();
        if (current.current !== login) return;
        current.current = undefined;
        setKey(undefined);
      },
    };
    current.current = login;
    setKey(wanted);
    try {
      const { ok, loginId } = await api.startMcpOAuth(item.id, place);
      login.loginId = loginId;
      if (ok) return;
      login.end();
      fail();
    } catch (error) {
      login.end();
      showErrorToast(error);
    }
  }
  return {
    /** The server whose sign-in is under way. */
    key,
    authorizeMcpServer,
    /** The browser may have been closed: nobody need wait for it. */
    async cancel() {
      const { loginId } = current.current ?? {};
      if (loginId) await api.cancelMcpOAuth({ loginId }).catch(showErrorToast);
    },
  };
}
