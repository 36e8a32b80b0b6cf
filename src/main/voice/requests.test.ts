/*
 * Sends voice requests through the registered handlers to the real voice service, with a fake
 * microphone and transcriber beneath it. The tests check who may end a recording, what closes the
 * microphone from outside, and which device is opened. Events of the page and the window are
 * emitters that a test fires itself. A fresh `world` is made before each test, so no recording
 * carries over.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { Emitter, type Page, type RecordingOptions, type ShellWindow } from '#platform';
import type { RequestKey } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerVoiceIpc } from './requests.ts';
import { createVoiceService } from './voice.ts';

/**
 * Ids need 8 to 100 characters; these have 9.
 */
const OWN = { requestId: 'request-1' };
const OTHER = { requestId: 'request-2' };

function setUp(settings: AppSettings = {}) {
  const host = createFakeHost({ 'settings.get': settings });
  const events = {
    onDestroyed: new Emitter(),
    onGone: new Emitter(),
    onNavigationStarted: new Emitter<{ isMainFrame: boolean }>(),
    onHide: new Emitter(),
    onStateChange: new Emitter(),
  };
  // Page and window both get the subscribing side of every emitter, so an event reaches the
  // service whichever of the two it listens on.
  const listeners = Object.fromEntries(
    Object.entries(events).map(([name, emitter]) => [name, emitter.event]),
  );
  const send = vi.fn();
  const page = { ...listeners, isDestroyed: false, mainFrame: {}, send } as unknown as Page;
  const window = { ...listeners, isDestroyed: false, page } as unknown as ShellWindow;
  const recorded: RecordingOptions['device'][] = [];
  const close = vi.fn(async () => {});
  const voice = createVoiceService({
    microphone: {
      status: () => 'granted',
      ask: async () => true,
      devices: async () => ['Built-in', 'Headset'],
      async record({ device, onFrame }) {
        recorded.push(device);
        // One frame of 512 zero samples arrives before `record` has handed back the means to close
        // it.
        onFrame(new Int16Array(512));
        return { close };
      },
    },
    prepareTranscriber: async () => async () => 'hello',
    backends: fakeBackends(() => host),
    getMainWindow: () => window,
  });
  const requests = createRequests({ mainWindow: window, pluginLauncherWindow: null });
  registerVoiceIpc({ registrar: requests.registrar, voice });
  // Turns a refused answer back into a thrown error, so that tests can match the text key in its
  // message.
  const invoke = async (key: RequestKey, ...args: unknown[]) => {
    const result = await requests.send(page, key, ...args);
    if (result.ok) return result.data;
    throw new Error(result.error.message);
  };
  const phase = () => voice.state.phase;
  return { invoke, phase, events, send, close, recorded };
}

type World = ReturnType<typeof setUp>;
let world: World;
beforeEach(() => {
  world = setUp();
});

it('lets only who has begun a recording end it', async () => {
  const { invoke, phase, send } = world;
  await invoke('voiceStart', OWN);
  expect(send).toHaveBeenLastCalledWith(
    'wexa-desktop/voice/event/stateChanged',
    expect.objectContaining({ phase: 'listening', ...OWN }),
  );
  // The refusal comes before the owner is replaced, so the first recording still belongs to its
  // own id.
  await expect(invoke('voiceStart', OTHER)).rejects.toThrow('asr.errors.busy');
  await expect(invoke('voiceStop', OTHER)).rejects.toThrow('asr.errors.cancelled');
  // A missing id stands only for a recording that was started without one. This one has a name, so
  // the request counts as malformed.
  await expect(invoke('voiceStop')).rejects.toThrow('asr.errors.request');
  // Cancelling another's recording answers ok but changes nothing, as the phase shows.
  expect(await invoke('voiceCancel', OTHER)).toEqual({ ok: true });
  expect(phase()).toBe('listening');
  expect(await invoke('voiceStop', OWN)).toMatchObject({ text: 'hello' });
  // Stopping doesn't clear the owner, so the id still matches and the refusal comes from the
  // service, which has nothing left to stop.
  await expect(invoke('voiceStop', OWN)).rejects.toThrow('asr.errors.busy');
});

it('ends a recording without an id by a call without one', async () => {
  const { invoke } = world;
  await invoke('voiceStart');
  expect(await invoke('voiceStop')).toMatchObject({ text: 'hello' });
  // Five characters are too few for an id, which is checked before anything is started.
  await expect(invoke('voiceStart', { requestId: 'short' })).rejects.toThrow('asr.errors.request');
});

// Hiding the window still finishes the recording and ends in "done"; the other cases drop it and
// end in "idle". The change of microphone comes as a request and cancels whoever the owner is.
it.each<[string, (world: World) => unknown, string]>([
  [
    'another page is loaded',
    ({ events }) => events.onNavigationStarted.emit({ isMainFrame: true }),
    'idle',
  ],
  ['the page dies', ({ events }) => events.onGone.emit(), 'idle'],
  ['another microphone is chosen', ({ invoke }) => invoke('voiceUpdateSettings'), 'idle'],
  ['the window is hidden', ({ events }) => events.onHide.emit(), 'done'],
])('closes the microphone when %s', async (_name, happen, phase) => {
  await world.invoke('voiceStart', OWN);
  await happen(world);
  await vi.waitFor(() => expect(world.phase()).toBe(phase));
  expect(world.close).toHaveBeenCalled();
  const { events } = world;
  // No listener may outlive the recording, or they would pile up with each new one.
  expect(Object.values(events).filter(({ hasListeners }) => hasListeners)).toEqual([]);
});

// The stored id is the position in the device list as text: "1" with its label becomes index 1,
// "Headset". With no id, or one that is no number, no device is named.
it.each([
  [{}, undefined],
  [{ voice: {} }, undefined],
  [{ voice: { deviceId: 'x' } }, undefined],
  [{ voice: { deviceId: '1', label: 'Headset' } }, { index: 1, name: 'Headset' }],
])('with %j opens %j', async (settings, device) => {
  // Makes its own world, since the settings must be in place before the service is created.
  const { invoke, recorded } = setUp(settings);
  await invoke('voiceStart', OWN);
  expect(recorded).toEqual([device]);
});
