import { serialize } from 'node:v8';
import { expect, it } from 'vitest';
import { createMessageWatch } from './message-watch.ts';

/** A new runtime may write its messages otherwise: then no plugin starts until `VERSION` and its rules follow. */
it('reads the messages of the runtime that comes with the application', () => {
  const watch = createMessageWatch();
  const bytes = serialize({ t: 'call', args: ['text', 1, 0.5, null, [true]] });
  const length = Buffer.alloc(4);
  length.writeUInt32BE(bytes.length);
  expect(() => watch(Buffer.concat([length, bytes]))).not.toThrow();
  expect(() => watch(Buffer.concat([length, Buffer.alloc(bytes.length)]))).toThrow('unreadable');
});
