/*
 * Sends requests from a window's page to an application opened for the test and compares the
 * answers. A table covers one request and one answer at a time; the tests after it cover a failed
 * write and actions whose effect adds up. Each test opens its own application and leaves it in a
 * shared variable, from which the hook closes it.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it } from 'vitest';
import type { RequestKey } from '#shared/ipc';
import { openApplication } from '#test/application';

/**
 * A test has to assign this before it ends, because the hook below closes whatever stands here.
 */
let application: ReturnType<typeof openApplication>;
afterEach(() => application.close());

const INVALID = 'INVALID_ARGUMENT';

// Each row holds a request's key, its input, the expected answer and, where it matters, the
// platform. A string is the code of an expected error, an object the part of the data that must
// match. A width of 300 passes the check and still reserves 0. 1039 is one short of the least chat
// width, while 1200 is valid and fails later with a plain error, which arrives as INTERNAL.
it.each<[RequestKey, unknown, object | string, string?]>([
  ['windowSetWorkPanelReservation', { width: 300 }, { requested: 0, reserved: 0 }],
  ['windowSetWorkPanelReservation', { width: 0 }, { requested: 0, reserved: 0 }],
  ['windowSetWorkPanelReservation', { width: 244.5 }, INVALID],
  ['windowSetWorkPanelReservation', { width: 100 }, INVALID],
  ['windowSetWorkPanelReservation', [300], INVALID],
  ['windowSetWorkPanelChatWidth', { width: 1200 }, 'INTERNAL'],
  ['windowSetWorkPanelChatWidth', { width: 1039 }, INVALID],
  ['windowSetBackgroundColor', { theme: 'dark' }, { applied: true, color: '#201e1a' }],
  ['windowSetBackgroundColor', { theme: 'light', color: '#11223344' }, { color: '#11223344' }],
  ['windowSetBackgroundColor', { theme: 'light', color: '#abc' }, INVALID],
  ['windowSetBackgroundColor', { theme: 'system' }, INVALID],
  ['windowControl', { action: 'toggleMaximize' }, { maximized: true }],
  ['windowControl', { action: 'explode' }, 'INTERNAL'],
  ['closeBehaviorGet', undefined, { behavior: 'ask', supported: true }],
  ['closeBehaviorSet', { behavior: 'quit' }, { behavior: 'quit' }],
  ['closeBehaviorSet', { behavior: 'ask' }, INVALID],
  ['nativeMenuAction', { action: 'toggleFullScreen' }, { maximized: false, fullScreen: true }],
  ['nativeMenuAction', { action: 'format' }, 'INTERNAL'],
  ['windowSetBackgroundColor', { theme: 'dark', color: '#123456' }, { applied: false }, 'darwin'],
  ['closeBehaviorSet', { behavior: 'quit' }, INVALID, 'darwin'],
])('%s of %j answers %j', async (key, request, expected, platform = 'linux') => {
  application = openApplication({ platform: platform as NodeJS.Platform });
  // A row without input sends null.
  const answer = await application.ask(await application.window(), key, request ?? null);
  expect(answer).toMatchObject(
    typeof expected === 'string'
      ? { ok: false, error: { code: expected } }
      : { ok: true, data: expected },
  );
});

it('says that a close behavior could not be stored, and leaves the one before', async () => {
  application = openApplication();
  const window = await application.window();
  // The folder blocks the name under which the file is written first.
  mkdirSync(join(application.dataDir, 'close-behavior.json.new'));
  expect(await application.ask(window, 'closeBehaviorSet', { behavior: 'quit' })).toMatchObject({
    ok: false,
  });
  // The refused change must not reach the state either, or the application would act on a choice
  // that is gone after a restart.
  expect(application.state.closeBehavior).toBe('ask');
});

describe('native actions', () => {
  it('zoom in steps, within limits', async () => {
    application = openApplication();
    const window = await application.window();
    // Repeats one action and answers the factor after the last step. The calls below build on each
    // other, so their order matters.
    const zoom = async (action: string, times: number) => {
      for (let time = 0; time < times; time += 1) {
        await application.ask(window, 'nativeMenuAction', { action });
      }
      return window.page.zoomFactor;
    };
    // Eleven steps by a factor of 1.1 give about 2.853. A twelfth would give 3.138, so the next
    // line meets the upper limit of 3.
    expect(await zoom('zoomIn', 11)).toBeCloseTo(2.853, 3);
    expect(await zoom('zoomIn', 1)).toBe(3);
    expect(await zoom('resetZoom', 1)).toBe(1);
    // Eight steps down from 1 would pass 0.5, where the factor stops.
    expect(await zoom('zoomOut', 8)).toBe(0.5);
  });

  it('edit as the keyboard would', async () => {
    application = openApplication();
    const window = await application.window();
    await application.ask(window, 'nativeMenuAction', { action: 'selectAll' });
    await application.ask(window, 'nativeMenuAction', { action: 'copy' });
    expect(window.page.edits).toEqual(['selectAll', 'copy']);
  });
});
