/*
 * Starts a small program in a process of its own, lets it fail on purpose and checks what its
 * error handlers report. The program throws, then rejects, and after 200 milliseconds writes the
 * codes it saw to descriptor 3 and exits. That fourth stream stays usable when stdout and stderr
 * are broken, which is what the last two tests do to them.
 */
import { once } from 'node:events';
import { openSync } from 'node:fs';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createSourceProgram, type SourceProgram } from '#test/source-program';

/** Fails in two ways, prints, and says over its fourth stream what it lived to see. */
const SOURCE = `
  import { writeSync } from 'node:fs';
  import { ignoreBrokenStdio, installMainProcessErrorHandlers } from '#main/log';
  ignoreBrokenStdio();
  installMainProcessErrorHandlers();
  const seen = [];
  const sink = { emit: ({ code }) => { seen.push(code); console.error(code); } };
  if (process.argv[2] === 'sink') installMainProcessErrorHandlers(sink);
  installMainProcessErrorHandlers();
  setTimeout(() => console.log('still here'), 20);
  setTimeout(() => { throw new Error('stray'); }, 40);
  setTimeout(() => { Promise.reject('a plain text'); }, 60);
  setTimeout(() => { writeSync(3, JSON.stringify(seen)); process.exit(0); }, 200);
`;

let program: SourceProgram;
beforeAll(async () => {
  program = await createSourceProgram(SOURCE);
});
afterAll(() => program.dispose());

/**
 * Ends when the stream does, which for a child means that it has closed its side or exited.
 */
const textOf = async (stream: AsyncIterable<Buffer>) => {
  const chunks = [];
  for await (const chunk of stream) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
};

it('prints what nobody caught, as long as there is no log', async () => {
  const child = program.start([], { stdio: ['ignore', 'pipe', 'pipe', 'pipe'] });
  const lines = (await textOf(child.stderr as AsyncIterable<Buffer>)).trimEnd().split('\n');
  // A line is a fixed prefix and a JSON record; any other output on stderr would make the parsing
  // throw.
  const records = lines.map((line) => JSON.parse(line.replace(/^\[app\/runtime\] /, '')));
  // The lengths have to agree too, so each failure is printed once although the program installs
  // the handlers twice.
  expect(records).toMatchObject([
    {
      event: 'main.process.error',
      code: 'UNCAUGHT_EXCEPTION',
      data: { detail: expect.stringContaining('Error: stray\n') },
    },
    { code: 'UNHANDLED_REJECTION', data: { recoverable: false, detail: 'a plain text' } },
  ]);
});

it('outlives readers that went away', async () => {
  const child = program.start(['sink'], { stdio: ['ignore', 'pipe', 'pipe', 'pipe'] });
  // With the reading ends closed, what the child prints fails with a broken pipe.
  child.stdout?.destroy();
  child.stderr?.destroy();
  const seen = textOf(child.stdio[3] as unknown as AsyncIterable<Buffer>);
  // Code 0 and no signal: the child reached its last timer instead of dying from a failed write.
  expect(await once(child, 'exit')).toEqual([0, null]);
  expect(JSON.parse(await seen)).toEqual(['UNCAUGHT_EXCEPTION', 'UNHANDLED_REJECTION']);
});

it.runIf(process.platform === 'linux')('reports a full disk under its output once', async () => {
  // Writing to this device fails as on a disk without space.
  const full = openSync('/dev/full', 'w');
  const child = program.start(['sink'], { stdio: ['ignore', full, full, 'pipe'] });
  const seen = JSON.parse(await textOf(child.stdio[3] as unknown as AsyncIterable<Buffer>));
  // The sink prints the code that it gets, and that print fails as well. If each such failure were
  // reported, the list would feed itself without end.
  expect(seen.length).toBeLessThan(6);
  expect(seen).toContain('UNHANDLED_REJECTION');
});
