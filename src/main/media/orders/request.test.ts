/*
 * Checks which tool arguments the parser takes and with which message it refuses the others.
 * Neither files nor the service are involved.
 */
import { expect, it } from 'vitest';
import { parsePlatformMediaInput } from './request.ts';

const prompt = 'a fox';

// The first row sits on the limits: the longest prompt and the highest count. The second is
// wrapped in an envelope.
it.each([
  { operation: 'image', prompt: 'x'.repeat(32_768), model: 'any', count: 10, ratio: '3:2' },
  { request: { operation: 'video-create', prompt, model: 'MiniMax-H3', ratio: 'adaptive' } },
  { operation: 'billing', taskId: 't_1' },
])('takes a request (%#)', (request) => {
  // `toBe` compares identity: the parser answers the object it was given, or the inner one of an
  // envelope, and no copy.
  expect(parsePlatformMediaInput(request)).toBe('request' in request ? request.request : request);
});

// Each row breaks one rule and is matched by part of its message. `constructor` is there because
// every plain object inherits a member of that name, so a plain lookup in the table would find it.
it.each<[unknown, string]>([
  [[], 'PlatformMedia requires an object.'],
  [{ request: { operation: 'image', prompt }, operation: 'image' }, 'Use one operation-specific'],
  [{ operation: 'constructor' }, 'Unknown PlatformMedia operation.'],
  [
    { operation: 'video-status', taskId: 't', prompt },
    'Unsupported field for video-status: prompt',
  ],
  [{ operation: 'image', prompt: '  ' }, 'Invalid prompt.'],
  [{ operation: 'image' }, 'A prompt is required.'],
  [{ operation: 'image', prompt, count: 2.5 }, 'count must be'],
  [{ operation: 'video-create', prompt, seconds: 16 }, 'seconds must be'],
  [{ operation: 'video-create', prompt, model: 'other' }, 'Video generation supports MiniMax-H3'],
  [{ operation: 'image', prompt, ratio: 'adaptive' }, 'Unsupported aspect ratio.'],
  [{ operation: 'image', prompt, images: [''] }, 'References must be'],
  [{ operation: 'billing', taskId: '--out' }, 'Invalid taskId.'],
  [{ operation: 'image-download' }, 'image-download requires a receipt.'],
  [{ operation: 'billing' }, 'A taskId or receipt is required.'],
])('refuses a request (%#): %2$s', (request, message) => {
  expect(() => parsePlatformMediaInput(request)).toThrow(message);
});
