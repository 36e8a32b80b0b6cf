/*
 * Connects the speech requests of the IPC to the speech service. Optional members are passed on
 * only if they are texts, and the service judges what is missing.
 */
import type { IpcRegistrar } from '#main/core';
import { optionalText, record, stringOf } from '#shared/values';
import type { SpeechService } from './speech.ts';

/** Reads members of a request as texts; any other value counts as missing. */
const textsIn = <Name extends string>(request: unknown, ...names: Name[]) => {
  const fields = record(request) ?? {};
  const texts = names.flatMap((name) => {
    const text = optionalText(fields[name]);
    // A missing text leaves no entry, not an undefined one, so spreading the result adds no member
    // for it.
    return text === undefined ? [] : [[name, text]];
  });
  return Object.fromEntries(texts) as Partial<Record<Name, string>>;
};

export function registerSpeechIpc(registrar: IpcRegistrar, speech: SpeechService): void {
  registrar.handle('speechGetStatus', () => speech.status());
  registrar.handle('speechTranscribe', (request) =>
    speech.transcribe({
      ...textsIn(request, 'sessionId', 'mimeType', 'language'),
      path: stringOf(request?.path),
    }),
  );
  registrar.handle('speechSynthesize', (request) =>
    speech.synthesize({
      ...textsIn(request, 'sessionId', 'voice', 'format'),
      text: stringOf(request?.text),
    }),
  );
}
