import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { MicrophoneAccess } from '#platform';
import type { Heard, Listening } from './microphone-protocol.ts';
import { osascript } from './osascript.ts';

type Status = ReturnType<MicrophoneAccess['status']>;

/** In the order of the system's numbers. */
const STATUSES: Status[] = ['not-determined', 'restricted', 'denied', 'granted'];

const SCRIPT = `
ObjC.import('AVFoundation');
function run() {
  return String($.AVCaptureDevice.authorizationStatusForMediaType('soun'));
}`;

/** No sound system that works takes as long to answer. */
const ANSWER_TIMEOUT_MS = 10_000;
const CLOSING_MS = 1000;

export interface SystemMicrophone extends MicrophoneAccess {
  /** macOS: learns what the user has decided so far. */
  prepare(): Promise<void>;
}

/** Starts the thread, and answers when it has told something for the first time. */
async function startThread(
  file: string,
  request: Listening | 'devices',
  hear: (heard: Heard) => void,
): Promise<{ thread: Worker; ended: Promise<void> }> {
  const thread = new Worker(file, { workerData: request });
  thread.unref();
  thread.on('message', hear);
  const ended = new Promise<void>((resolve) => thread.once('exit', () => resolve()));
  await new Promise<void>((resolve, reject) => {
    const giveUp = () => {
      void thread.terminate();
      reject(new Error('the sound system does not answer'));
    };
    const timer = setTimeout(giveUp, ANSWER_TIMEOUT_MS).unref();
    thread.on('error', reject);
    thread.once('message', () => resolve());
    void ended.then(() => {
      clearTimeout(timer);
      reject(new Error('the microphone can not be used'));
    });
    thread.once('message', () => clearTimeout(timer));
  });
  return { thread, ended };
}

/** `threadFile` is the program that listens. */
export function createMicrophone(threadFile: string): SystemMicrophone {
  let status: Status = process.platform === 'darwin' ? 'unknown' : 'granted';
  const prepare = async () => {
    if (process.platform !== 'darwin') return;
    const answer = await osascript(SCRIPT, null).catch(() => '');
    status = (answer && STATUSES[Number(answer)]) || 'unknown';
  };
  return {
    prepare,
    status: () => status,
    /** The system asks by itself when the first recording begins. Only a refusal is known before. */
    async ask() {
      await prepare();
      return status !== 'denied' && status !== 'restricted';
    },

    async devices() {
      let names: string[] = [];
      await startThread(threadFile, 'devices', (heard) => {
        if ('devices' in heard) names = heard.devices;
      });
      return names;
    },

    async record({ device, onFrame, onLost }) {
      let isClosing = false;
      const { thread, ended } = await startThread(threadFile, { device }, (heard) => {
        if ('frame' in heard) onFrame(heard.frame);
      });
      void ended.then(() => {
        if (!isClosing) onLost();
      });
      return {
        async close() {
          isClosing = true;
          thread.postMessage('close');
          const giveUp = setTimeout(() => void thread.terminate(), ANSWER_TIMEOUT_MS).unref();
          void ended.then(() => clearTimeout(giveUp));
          // A sound system that hangs holds the thread. All that was heard is here by then.
          await Promise.race([ended, wait(CLOSING_MS, undefined, { ref: false })]);
        },
      };
    },
  };
}
