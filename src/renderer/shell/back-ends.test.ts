/*
 * Plays statuses of the back ends into a page and checks what followBackEnds makes of them.
 * openPage subscribes first, since a status pushed before that would pass it by. The list of
 * troubles, the toast and the account event follow within the push itself, so they are checked
 * right after it. What bootstrap reads arrives later, which is why those checks poll.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { useWindowState } from '#renderer/commands';
import { ACCOUNT_CHANGED_EVENT } from '#renderer/store';
import { createPage, session } from '#test/page-store';
import { followBackEnds } from './back-ends.ts';

function openPage() {
  const page = createPage();
  onTestFinished(followBackEnds(page.store));
  return page;
}
const troubles = () => useWindowState.getState().troubles.map(({ component }) => component);

it('says that the connection is back, and has the account read anew, once all back ends are', async () => {
  const page = openPage();
  const readAnew = vi.fn();
  window.addEventListener(ACCOUNT_CHANGED_EVENT, readAnew);
  await page.list(session('a'));
  page.push('hostStatus', { ok: false, component: 'sidecar', fatal: true });
  page.push('hostStatus', { ok: false, component: 'host', restarting: true });
  page.push('hostStatus', { ok: true, component: 'host', restarted: true });
  // Only the entry of the same component goes: of sidecar and host the sidecar is left. While one
  // is left, the handler returns before the toast and the event.
  expect(troubles()).toEqual(['sidecar']);
  expect(page.state().toasts).toEqual([]);
  expect(readAnew).not.toHaveBeenCalled();
  page.push('hostStatus', { ok: true, component: 'sidecar', restarted: true });
  expect(readAnew).toHaveBeenCalledOnce();
  expect(troubles()).toEqual([]);
  expect(page.state().toasts).toHaveLength(1);
});

it('reads again what a start without the agent has not brought', async () => {
  const page = openPage();
  page.script.providersList = () => ({ providers: [] });
  await page.state().bootstrap();
  page.push('hostStatus', { ok: false, component: 'host', fatal: true, message: 'no sidecar' });
  page.push('hostStatus', { ok: true, component: 'sidecar', restarted: true });
  const asked = page.sent('providersList').length;
  // Without a component the status clears the whole list, here the host's entry that the sidecar's
  // return has left. The fatal loss is still remembered, so bootstrap runs once more.
  page.push('hostStatus', { ok: true });
  await expect.poll(() => page.sent('providersList').length).toBeGreaterThan(asked);
});

it('shows what there is once the back ends have come up late', async () => {
  const page = openPage();
  const { appHealth } = page.script;
  page.script.appHealth = () => ({ ok: false });
  page.push('hostStatus', { ok: false, component: 'host', fatal: true });
  await page.state().bootstrap();
  expect(page.state().healthOk).toBe(false);

  page.script.appHealth = appHealth;
  // This status names a component, so it reads what is missing but does not use up the remembered
  // loss. The next one, without a component, does.
  page.push('hostStatus', { ok: true, component: 'host', restarted: true });
  await expect.poll(() => page.state().healthOk).toBe(true);
  // The start goes on, and brings what was not there yet.
  page.script.providersList = () => ({ providers: [] });
  page.push('hostStatus', { ok: true });
  await expect.poll(() => page.state().providers).toEqual([]);
  const asked = page.sent('sessionList').length;
  // The loss is used up and the page has started, so nothing is left to read.
  page.push('hostStatus', { ok: true });
  expect(page.sent('sessionList')).toHaveLength(asked);
});

it('shows what there is when a back end comes back while the start still waits for the lost one', async () => {
  const page = openPage();
  const { appHealth } = page.script;
  let lose = () => {};
  page.script.appHealth = () =>
    new Promise((_, reject) => {
      lose = () => reject(new Error('host-core exited'));
    });
  const start = page.state().bootstrap();
  // Until appHealth is asked, lose does nothing: called too early, it would leave the start
  // waiting for good.
  await expect.poll(() => page.sent('appHealth')).toHaveLength(1);
  page.script.appHealth = appHealth;
  page.push('hostStatus', { ok: true, component: 'host', restarted: true });
  lose();
  await start;
  await expect.poll(() => page.state().healthOk).toBe(true);
});
