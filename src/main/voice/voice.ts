import type { Backends } from '#main/core';
import type { MicrophoneAccess, RecordingOptions, ShellWindow } from '#platform';
import { IPC, type MicrophonePermission, type VoiceState } from '#shared/ipc';
import { voiceFailure } from './failures.ts';
import type { PrepareTranscriber } from './transcriber.ts';
import { PlatformVoiceController } from './voice-controller.ts';

/** Dictation into the composer of the main window, through a microphone of this machine. */
export interface VoiceService {
  readonly state: VoiceState;
  readonly isBusy: boolean;
  start(requestId: string): Promise<void>;
  stop: PlatformVoiceController['stop'];
  /** Closes the microphone without a result. */
  cancel(): void;
  getDevices: MicrophoneAccess['devices'];
  checkPermission(): MicrophonePermission;
  requestPermission(): Promise<boolean>;
}

export interface VoiceOptions {
  microphone: MicrophoneAccess;
  prepareTranscriber: PrepareTranscriber;
  backends: Pick<Backends, 'getHost'>;
  getMainWindow(): ShellWindow | null;
}

/** Has the microphone closed as soon as the composer that shows it is out of sight. */
function watchWindow(window: ShellWindow, dictation: PlatformVoiceController): () => void {
  const { page } = window;
  const cancel = () => dictation.cancel();
  const ends = [
    page.onDestroyed(cancel),
    page.onGone(cancel),
    page.onNavigationStarted(({ isMainFrame }) => isMainFrame && cancel()),
    // The window comes back as it was left, with the words in its draft.
    window.onHide(() => dictation.finishEarly()),
    window.onStateChange(() => window.isMinimized && dictation.finishEarly()),
  ];
  return () => {
    for (const end of ends) end();
  };
}

export function createVoiceService(options: VoiceOptions): VoiceService {
  const { microphone, prepareTranscriber, backends, getMainWindow } = options;
  let endWatch = () => {};

  /** Straight to the page: what gathers the words of replies would be emptied 31 times a second. */
  function tellPage(state: VoiceState, requestId: string): void {
    const window = getMainWindow();
    if (!window || window.isDestroyed || window.page.isDestroyed) return;
    try {
      window.page.send(IPC.event.voiceStateChanged, { ...state, requestId });
    } catch {
      // The page went away between the test and the sending.
    }
  }

  async function chosenDevice(): Promise<RecordingOptions['device']> {
    const host = backends.getHost();
    if (!host) throw voiceFailure('account');
    const { voice } = await host.call('settings.get');
    if (backends.getHost() !== host) throw voiceFailure('account');
    const { deviceId = null, label } = voice ?? {};
    if (deviceId === null) return undefined;
    if (typeof deviceId !== 'string') throw voiceFailure('request');
    const index = Number.parseInt(deviceId, 10);
    return Number.isNaN(index) ? undefined : { index, name: label };
  }

  const dictation = new PlatformVoiceController({
    microphone,
    prepareTranscriber,
    chosenDevice,
    onState(state, requestId) {
      tellPage(state, requestId);
      if (!dictation.isHolding) endWatch();
    },
  });

  return {
    get state() {
      return dictation.state;
    },
    get isBusy() {
      return dictation.isBusy;
    },
    async start(requestId) {
      const window = getMainWindow();
      if (dictation.isBusy) throw voiceFailure('busy');
      if (!window) throw voiceFailure('cancelled');
      endWatch();
      endWatch = watchWindow(window, dictation);
      await dictation.start(requestId);
    },
    stop: () => dictation.stop(),
    cancel: () => dictation.cancel(),
    getDevices: () => microphone.devices(),
    checkPermission() {
      const status = microphone.status();
      if (status === 'granted') return 'granted';
      return status === 'denied' || status === 'restricted' ? 'denied' : 'undetermined';
    },
    requestPermission: () => microphone.ask(),
  };
}
