/*
 * Runs the transport against real child processes: each script is handed to Node with -e and plays
 * a connector that behaves well or badly. The tests watch the events, the calls of onExit and the
 * folder on disk, and wait with eventually because all of these change asynchronously. Two tables
 * at the end check the reading of single lines and the search for the program without starting a
 * process.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { MAX_LINE_BYTES, type PhoneConnectorCommand } from '#shared/phone';
import { eventually } from '#test/eventually';
import { readConnectorEvent } from './events.ts';
import { findConnector } from './program.ts';
import { type PhoneEvent, type PhoneTransport, startPhoneTransport } from './transport.ts';

let running: PhoneTransport | undefined;
// Stopping twice does nothing, so this also holds after tests whose connector has already ended,
// and after those that started none.
afterEach(() => running?.stop());

/** A connector that runs `script`, in which `tell` sends a line and `hear` gets the commands. */
async function start(script: string) {
  const events: PhoneEvent[] = [];
  const onExit = vi.fn();
  // This text is source code for the child. The doubled backslash leaves an escaped line feed in
  // the script instead of a real line break inside its string.
  const program = `
    const tell = (event) => process.stdout.write(JSON.stringify(event) + '\\n');
    const hear = (listener) => require('node:readline').createInterface({ input: process.stdin })
      .on('line', (line) => listener(JSON.parse(line)));
    const folder = process.env.WEXA_PHONE_MEDIA_ROOT;
    ${script}`;
  running = await startPhoneTransport({
    program: { command: process.execPath, args: ['-e', program] },
    onEvent: (event) => void events.push(event),
    onExit,
    warn: (message) => expect.unreachable(message),
  });
  return { transport: running, events, onExit };
}

/**
 * The open interval keeps the child alive, so an exit reported in such a test isn't just the
 * script running out of work.
 */
const KEEP_RUNNING = 'setInterval(() => {}, 1000);';
/**
 * Gives a piece of script, not an event: the additional text is pasted into the object literal,
 * which is why it starts with a comma.
 */
const message = (id: string, more = '') =>
  `tell({ type: 'message', id: '${id}', text: 'Hi' ${more} });`;
/**
 * Only the description has to be valid, as no test here reads the file, and none is written.
 */
const WITH_FILE = `, attachments: [{ file: 'incoming-' + 'a'.repeat(32) + '.png', mime: 'image/png',
  size: 1, sha256: 'a'.repeat(64) }]`;

describe('a connector', () => {
  it('is heard line by line, up to the longest', async () => {
    // The filler replaces the empty string so that the line is exactly MAX_LINE_BYTES long. It
    // comes in two pieces, cut after nine characters, and must still be one event. The next line
    // ends in CRLF. The last one is a byte over the limit, and ends the connector without a third
    // event.
    const { events, onExit } = await start(`
      const line = JSON.stringify({ type: 'scanned', more: '' });
      const long = line.replace('""', '"' + 'x'.repeat(${MAX_LINE_BYTES} - line.length) + '"');
      process.stdout.write(long.slice(0, 9));
      setTimeout(() => process.stdout.write(long.slice(9) + '\\n{"type":"connecting"}\\r\\n'), 50);
      setTimeout(() => process.stdout.write('x' + long + '\\n'), 100);
      ${KEEP_RUNNING}`);
    await eventually(() => expect(onExit).toHaveBeenCalledOnce());
    expect(events).toEqual([{ type: 'scanned' }, { type: 'connecting' }]);
  });

  // The rows reach the same end by different ways: the exit of the process, an unknown type, a
  // line that isn't JSON, and a second batch of files while the first is still held, which makes
  // the handler throw.
  it.each([
    ['dies', 'process.exit(1);'],
    ['says nothing that is known', "tell({ type: 'obey' });"],
    ['sends an empty line', "process.stdout.write('\\n');"],
    ['sends files before others are released', message('1', WITH_FILE) + message('2', WITH_FILE)],
  ])('that %s is given up, once', async (_, script) => {
    const { transport, onExit } = await start(script + KEEP_RUNNING);
    await eventually(() => expect(onExit).toHaveBeenCalledOnce());
    expect(() => transport.send({ type: 'pair' })).toThrow('Connector stopped');
    // Giving up kills the child, whose own exit event comes later. The pause leaves time for it,
    // to show that it isn't reported as a second end.
    await new Promise((passed) => setTimeout(passed, 100));
    expect(onExit).toHaveBeenCalledOnce();
  });

  it('that is no program is given up as well', async () => {
    const onExit = vi.fn();
    const program = { command: join(process.cwd(), 'no-such-program'), args: [] };
    // The start itself succeeds: spawn reports a missing program through a later error event, and
    // that leads to onExit.
    await startPhoneTransport({ program, onExit, onEvent() {}, warn() {} });
    await eventually(() => expect(onExit).toHaveBeenCalledOnce());
  });

  it('gets nothing of our environment, and its folder goes with it', async () => {
    process.env.TESSARY_API_KEY = 'secret';
    // The filtered name is one that macOS itself adds to a process, so it says nothing about what
    // was passed on.
    const { transport, events } = await start(`
      const names = Object.keys(process.env).filter((name) => name !== '__CF_USER_TEXT_ENCODING');
      tell({ type: 'message', id: '1', text: names.join() + ' ' + folder });
      process.on('SIGTERM', () => {});
      ${KEEP_RUNNING}`);
    await eventually(() => expect(events).toHaveLength(1));
    const [names, folder = ''] = (events[0]?.type === 'message' ? events[0].text : '').split(' ');
    // SystemRoot is passed on where it is set, as on Windows, and is cut out before the
    // comparison.
    expect(names?.replace(/,?SystemRoot,?/, '')).toBe('WEXA_PHONE_MEDIA_ROOT');
    // With a file inside, the folder can only go if it is removed with its contents.
    writeFileSync(join(folder, 'left.txt'), '');
    // This connector ignores the request to stop, and is killed after two seconds.
    transport.stop();
    await eventually(() => expect(existsSync(folder)).toBe(false));
  });

  it('sends one file at a time, and keeps none', async () => {
    // For each command the child first acknowledges a foreign transfer, which must not settle the
    // delivery. Then it answers for the real one, by size: three bytes count as sent, any other
    // length as failed. The message after that marks the end of the exchange and carries the
    // folder's path.
    const { transport, events } = await start(`
      tell({ type: 'online', media: true });
      hear((command) => {
        const there = require('node:fs').readFileSync(folder + '/' + command.file).length;
        tell({ type: 'media_sent', transfer: '0'.repeat(36) });
        tell({ type: there === 3 ? 'media_sent' : 'media_failed', transfer: command.transfer });
        tell({ type: 'message', id: '1', text: folder });
      });`);
    const file = { bytes: Buffer.from('png'), mime: 'image/png', extension: 'png' } as const;
    // The online event can't have been handled yet, so media support still counts as absent.
    await expect(transport.sendMedia('7', file)).rejects.toThrow('Connector lacks media support');
    await eventually(() => expect(events).toHaveLength(1));
    // Not awaited on purpose: the call marks the delivery as active before it returns, so the next
    // one meets it and is refused.
    const first = transport.sendMedia('7', file);
    await expect(transport.sendMedia('7', file)).rejects.toThrow('Media delivery unavailable');
    await first;
    // Two bytes instead of three, which the script answers with media_failed.
    const bad = { ...file, bytes: Buffer.from('no') };
    await expect(transport.sendMedia('7', bad)).rejects.toThrow('Media delivery failed');
    // The online event and one message for each of the two commands; the answers to transfers
    // don't reach onEvent.
    await eventually(() => expect(events).toHaveLength(3));
    expect(readdirSync(events[1]?.type === 'message' ? events[1].text : '')).toEqual([]);
  });

  it('is told when the files of a message are no longer needed', async () => {
    // The child sends the second batch only on hearing a command. Its arrival shows that the
    // release was sent, and that the first batch was let go before, as overlapping batches would
    // end the connector.
    const { transport, events } = await start(
      `${message('1', WITH_FILE)} hear(() => { ${message('2', WITH_FILE)} });`,
    );
    await eventually(() => expect(events).toHaveLength(1));
    await expect(transport.readIncoming('2')).rejects.toThrow('Incoming media unavailable');
    // No batch with this id is held, so nothing is sent.
    transport.releaseIncoming('5');
    transport.releaseIncoming('1');
    await eventually(() => expect(events).toHaveLength(2));
  });

  it('that reads nothing is given up', async () => {
    const { transport, onExit } = await start(KEEP_RUNNING);
    // Each line takes about 10 kB. As the child doesn't read, the lines pile up in the stream
    // until its buffered length passes the limit.
    const reply: PhoneConnectorCommand = {
      type: 'reply',
      id: '1',
      text: 'x'.repeat(9999),
      final: true,
    };
    expect(() => {
      for (let times = 0; times < 99; times += 1) transport.send(reply);
    }).toThrow('Connector backpressure');
    // No waiting is needed, because send reports the end before it throws.
    expect(onExit).toHaveBeenCalledOnce();
  });
});

// A row without an event must throw. The others show the defaults, and that media counts only when
// it is true: "yes" becomes false. The ids fail on a sign and on a 21st digit.
it.each([
  ['{"type":"online","media":"yes"}', { type: 'online', media: false }],
  ['{"type":"message","id":"1"}', { type: 'message', id: '1', text: '', unsupported: false }],
  ['{"type":"message","id":"+1"}', undefined],
  ['{"type":"message","id":"123456789012345678901"}', undefined],
  [`{"type":"message","id":"1","text":"${'ä'.repeat(8001)}"}`, undefined],
  ['{"type":"qr","qr":"data:image/jpeg;base64,AA=="}', undefined],
  ['{"type":"media_sent","transfer":"1"}', undefined],
])('reads %s', (line, event) => {
  if (event) expect(readConnectorEvent(line)).toEqual(event);
  else expect(() => readConnectorEvent(line)).toThrow();
});

it('is there on no system that it is not made for', () => {
  // The first two systems aren't in the shipped set. The third is, but is refused because the
  // working directory has no connector in its bin folder.
  const places = { development: undefined, resourcesPath: process.cwd() };
  for (const system of ['linux-x64', 'win32-arm64', 'darwin-arm64']) {
    expect(findConnector({ ...places, system })).toBeUndefined();
  }
});
