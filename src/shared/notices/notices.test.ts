import { expect, it } from 'vitest';
import { createTexts } from '#shared/texts';
import { endNotice } from './index.ts';

it.each([
  ['PERMISSION_TIMEOUT', 'Your permission was needed, and nobody answered in time.'],
  ['PROVIDER_UNAUTHORIZED', 'The API key was rejected. Check it in Settings.'],
  ['SOMETHING_NEW', 'The session stopped with error SOMETHING_NEW.'],
  [undefined, "The session didn't finish successfully."],
])('tells why a task has failed with %s', (errorCode, body) => {
  const entry = { kind: 'task.failed', sessionTitle: 'Tides', errorCode } as const;
  expect(endNotice(createTexts('en'), entry).body).toBe(body);
});
