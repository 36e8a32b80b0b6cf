/*
 * Checks how installation jobs end: after another has taken the dialog, with a list that can't be
 * read, and by cancellation. Each test holds `marketInstall` open with a signal, acts in the
 * meantime and then lets the installation succeed or fail. Job and toasts live in shared stores,
 * so both are reset before each test.
 */
import { beforeEach, expect, it } from 'vitest';
import { useAppStore } from '#renderer/store';
import { CodedError } from '#shared/errors';
import { signal } from '#test/page-store';
import { installWindowBridge } from '#test/window-bridge';
import {
  cancelInstallDownload,
  closeInstallDialog,
  startInstall,
  useInstalls,
} from './install-job.ts';

/** Installations end when a test says so, each by its plugin's id. */
function createMarket(...ids: string[]) {
  // Telling an error makes the installation fail, telling undefined lets it succeed. An id that
  // wasn't listed has no signal and succeeds at once.
  const ends = new Map(ids.map((id) => [id, signal<Error | undefined>()]));
  const bridge = installWindowBridge({
    pluginList: () => ({ plugins: [] }),
    async marketInstall({ id }) {
      const failure = await ends.get(id)?.told;
      if (failure) throw failure;
      return { result: { plugin: { id, enabled: true } } };
    },
    marketCancelInstall({ id }) {
      // Cancelling also makes the waiting `marketInstall` reject, so the job meets the coded error
      // as the end of its own request.
      ends.get(id)?.tell(new CodedError('PLUGIN_CANCELLED', 'the download was cancelled'));
      return { cancelled: true };
    },
  });
  return { bridge, end: (id: string, failure?: Error) => ends.get(id)?.tell(failure) };
}

const request = (id: string) => ({
  id,
  name: id,
  autoUpdate: true,
  grantedPermissions: ['notify'],
});
const job = () => useInstalls.getState().job;
const toasts = () => useAppStore.getState().toasts.map(({ message }) => message);

beforeEach(() => {
  closeInstallDialog();
  useAppStore.setState({ toasts: [] });
});

it('tells the end of an installation to nobody else’s dialog', async () => {
  const { bridge, end } = createMarket('bell', 'horn');
  const first = startInstall(request('bell'));
  // Gives up the dialog while `bell` is still installing, so that `horn` can take it.
  closeInstallDialog();
  const second = startInstall(request('horn'));
  // Progress of `bell` arrives while the dialog belongs to `horn`, whose job has to stay without
  // progress.
  bridge.push('pluginInstallProgress', { pluginId: 'bell', phase: 'install' });
  end('bell', new Error('The disk is full'));
  await first;
  expect(job()).toMatchObject({ request: { id: 'horn' }, status: 'running' });
  expect(job()?.progress).toBeUndefined();
  expect(useInstalls.getState().underWay).toEqual(['horn']);
  // The failure of `bell` still reaches the user, as a toast.
  expect(toasts()).toEqual(['The disk is full']);
  end('horn');
  await second;
  expect(job()).toMatchObject({ status: 'success' });
});

it('counts as installed, also when the list can’t be read afterwards', async () => {
  const { bridge, end } = createMarket('bell');
  // Only the reading of the list fails; the installation itself goes through, hence a success and
  // two toasts in this order.
  bridge.script.pluginList = () => {
    throw new Error('no list');
  };
  const installed = startInstall(request('bell'));
  end('bell');
  await installed;
  expect(job()).toMatchObject({ status: 'success' });
  expect(toasts()).toEqual(['Installed bell', 'no list']);
});

it('closes without a word when it was cancelled', async () => {
  createMarket('bell');
  const installed = startInstall(request('bell'));
  const running = job();
  // The check satisfies the type. Without a job nothing would end the installation, and the test
  // would time out, not pass.
  if (running) await cancelInstallDownload(running);
  await installed;
  expect(job()).toBeUndefined();
  expect(toasts()).toEqual([]);
});
