import { randomUUID } from 'node:crypto';
import type { IpcRegistrar } from '#main/core';
import { record } from '#shared/values';
import { safeVoiceError, voiceFailure } from './failures.ts';
import type { VoiceService } from './voice.ts';

const REQUEST_ID = /^[\w-]{8,100}$/;

function readId(request: unknown): string {
  const id = record(request)?.requestId;
  if (typeof id !== 'string' || !REQUEST_ID.test(id)) throw voiceFailure('request');
  return id;
}

/** The page reads the failure of a recording as the key of its text. */
async function inKeys<Answer>(answer: Promise<Answer>): Promise<Answer> {
  try {
    return await answer;
  } catch (error) {
    throw new Error(safeVoiceError(error));
  }
}

/** Only who has started a recording can end it. */
export function registerVoiceIpc(options: { registrar: IpcRegistrar; voice: VoiceService }): void {
  const { registrar, voice } = options;
  let owner: { id: string; isNamed: boolean } | undefined;

  /**
   * The id of the recording that a request means. Without one, a recording that was started
   * without.
   */
  const idOf = (request: unknown) =>
    request === undefined && owner?.isNamed === false ? owner.id : readId(request);

  const cancel = () => {
    owner = undefined;
    voice.cancel();
  };

  // Nothing but the composer opens the microphone, since it shows that it is open.
  registrar.handleWithEvent('voiceStart', async (sender, request) => {
    registrar.assertMainWindowSender(sender);
    const isNamed = request !== undefined;
    const id = isNamed ? readId(request) : randomUUID();
    if (voice.isBusy) throw voiceFailure('busy');
    owner = { id, isNamed };
    await inKeys(voice.start(id));
  });
  registrar.handle('voiceStop', async (request) => {
    if (idOf(request) !== owner?.id) throw voiceFailure('cancelled');
    return inKeys(voice.stop());
  });
  registrar.handle('voiceCancel', (request) => {
    if (idOf(request) === owner?.id) cancel();
    return { ok: true };
  });
  registrar.handle('voiceGetState', () => voice.state);
  registrar.handle('voiceGetDevices', async () =>
    (await voice.getDevices()).map((label, index) => ({
      deviceId: String(index),
      label,
      isDefault: index === 0,
    })),
  );
  registrar.handle('voiceUpdateSettings', cancel);
  registrar.handle('voiceCheckPermission', () => voice.checkPermission());
  registrar.handle('voiceRequestPermission', () => voice.requestPermission());
}
