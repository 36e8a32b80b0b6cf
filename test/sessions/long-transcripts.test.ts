/*
 * Runs `withAllMessages` against a real host process with a session of about 84 million
 * characters, first importing it and then replacing its messages, and reads the stored ids back
 * after each step.
 */
import { expect, it, onTestFinished } from 'vitest';
import { HostProcess } from '#main/children';
import { HOST_CORE, message, temporaryFolder } from '#test/host-core';

import { withAllMessages } from '../../src/main/sessions/long-transcripts.ts';

it('imports and changes a session that does not fit into one request', async () => {
  const folder = temporaryFolder();
  const host = new HostProcess({
    binaryPath: HOST_CORE,
    dataDir: folder.path,
    onStderr: () => {},
    // On a busy machine, a request of such a size would pass for a hang.
    patience: () => 10,
  });
  onTestFinished(async () => {
    await host.dispose();
    folder.remove();
  });
  const stored = async () => {
    const { session } = await host.call('session.get', { id: 'long', contentLimit: 1000 });
    return session?.messages.map(({ id }) => id).join('');
  };

  // Six messages of 14,000,000 characters each; their ids join to `abcdef`, which makes a lost or
  // misplaced message visible.
  const messages = [...'abcdef'].map((id) => message(id, id.repeat(14_000_000)));
  const session = { id: 'long', title: 'Long' };
  const imported = await withAllMessages(host, messages, (given) =>
    host.call('session.import', { session, ...given }),
  );
  expect([imported, await stored()]).toEqual([{ imported: true }, 'abcdef']);

  // `toSpliced` returns a copy without the third message, `c`.
  await withAllMessages(host, messages.toSpliced(2, 1), (given) =>
    host.call('session.replaceMessages', { sessionId: 'long', ...given }),
  );
  expect(await stored()).toBe('abdef');
});
