import type { IpcRegistrar } from '#main/core';
import { record } from '#shared/values';
import type { SpeechService } from './speech.ts';

const textIn = (value: unknown) => (typeof value === 'string' ? value : undefined);
const asText = (value: unknown) => (value === undefined || value === null ? '' : String(value));

/** Reads members of a request as texts; any other value counts as missing. */
const textsIn = <Name extends string>(request: unknown, ...names: Name[]) => {
  const fields = record(request) ?? {};
  const texts = names.flatMap((name) => {
    const text = textIn(fields[name]);
    return text === undefined ? [] : [[name, text]];
  });
  return Object.fromEntries(texts) as Partial<Record<Name, string>>;
};

export function registerSpeechIpc(registrar: IpcRegistrar, speech: SpeechService): void {
  registrar.handle('speechGetStatus', () => speech.status());
  registrar.handle('speechTranscribe', (request) =>
    speech.transcribe({
      ...textsIn(request, 'sessionId', 'mimeType', 'language'),
      path: asText(request?.path),
    }),
  );
  registrar.handle('speechSynthesize', (request) =>
    speech.synthesize({
      ...textsIn(request, 'sessionId', 'voice', 'format'),
      text: asText(request?.text),
    }),
  );
}
