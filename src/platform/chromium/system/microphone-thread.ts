// The thread that listens: the recorder's library blocks whoever waits for the next sound. The
// microphone is open as long as the thread runs, and closed when it gets any message.
import { parentPort, workerData } from 'node:worker_threads';
import { PvRecorder } from '@picovoice/pvrecorder-node';
import {
  CAPTURE_SAMPLE_RATE,
  FRAME_LENGTH,
  type Heard,
  type Listening,
} from './microphone-protocol.ts';

/** A read fails after a second without sound, and wireless devices take longer to wake. */
const SILENT_READS = 3;

const SYSTEM_DEFAULT = -1;

const tell = (heard: Heard) => parentPort?.postMessage(heard);

function placeOf({ device }: Listening): number {
  if (!device) return SYSTEM_DEFAULT;
  const { index, name } = device;
  if (name === undefined) return index;
  const names = PvRecorder.getAvailableDevices();
  return names[index] === name ? index : names.indexOf(name);
}

async function listen(request: Listening): Promise<void> {
  let isOpen = true;
  parentPort?.once('message', () => {
    isOpen = false;
  });
  const recorder = new PvRecorder(FRAME_LENGTH, placeOf(request));
  try {
    if (recorder.sampleRate !== CAPTURE_SAMPLE_RATE) {
      const { sampleRate } = recorder;
      throw new Error(`PvRecorder reported ${sampleRate} Hz; expected ${CAPTURE_SAMPLE_RATE} Hz`);
    }
    recorder.start();
    tell({ isOpen });
    let silentReads = 0;
    while (isOpen && silentReads < SILENT_READS) {
      try {
        tell({ frame: recorder.readSync() });
        silentReads = 0;
      } catch {
        silentReads += 1;
      }
      // Lets the message in that ends this.
      await new Promise(setImmediate);
    }
    recorder.stop();
  } finally {
    recorder.release();
    // Ends the thread, also when nobody has asked for it.
    parentPort?.close();
  }
}

const request = workerData as Listening | 'devices';
if (request === 'devices') tell({ devices: PvRecorder.getAvailableDevices() });
else await listen(request);
