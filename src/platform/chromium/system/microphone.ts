import type { MicrophoneAccess } from '#platform';
import { osascript } from './osascript.ts';

type Status = ReturnType<MicrophoneAccess['status']>;

/** In the order of the system's numbers. */
const STATUSES: Status[] = ['not-determined', 'restricted', 'denied', 'granted'];

const SCRIPT = `
ObjC.import('AVFoundation');
function run() {
  return String($.AVCaptureDevice.authorizationStatusForMediaType('soun'));
}`;

export interface SystemMicrophone extends MicrophoneAccess {
  /** macOS: learns what the user has decided so far. */
  prepare(): Promise<void>;
}

export function createMicrophone(): SystemMicrophone {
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
  };
}
