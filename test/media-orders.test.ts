/*
 * Lets the media tool and its Python script order pictures and films from a local service, while
 * the script, the service or the calling program dies at some point. What was paid for is read
 * from the order log that the service keeps in its folder, and what arrived is read from the files
 * named in the tool's answers. Orders are counted by prompt, so each case needs a prompt of its
 * own. The service and the data folder are shared by the tests, and one test puts a new service in
 * place of the old.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { record } from '#shared/values';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';
import { createSourceProgram } from '#test/source-program';

// An order of the media script is paid for once, whatever dies in between.

const DYING_PYTHON = join(process.cwd(), 'test/support/dying-python.py');
const SIDE_BY_SIDE = 8;

/**
 * Worked out while the tests are being collected, because `skipIf` needs it then. Without an
 * interpreter the status is null and the tests are skipped.
 */
const hasPython = spawnSync('python3', ['--version']).status === 0;

const folder = temporaryFolder();
const serviceFolder = join(folder.path, 'service');
let service: RunningService;
let createTool: typeof import('#main/media').createPlatformMediaTool;
type MediaToolOptions = Parameters<typeof createTool>[0];

beforeAll(async () => {
  // Pictures take a moment, so that somebody can die meanwhile.
  service = await startService(serviceFolder, { TESSARY_MODEL_SPEED: '10' });
  // Set before the import below, because a module that reads its environment while loading would
  // miss a later value. For that reason the import at the top is of a type only.
  vi.stubEnv('TESSARY_SERVICE_URL', service.url);
  ({ createPlatformMediaTool: createTool } = await import('#main/media'));
});
afterAll(async () => {
  await service.stop();
  folder.remove();
});

/**
 * Gives the log lines with exactly this prompt. Before the first order there is no log, which
 * counts as no orders, and the empty piece after the last line break is dropped before parsing.
 */
const ordersOf = (prompt: string) =>
  (existsSync(join(serviceFolder, 'orders.jsonl'))
    ? readFileSync(join(serviceFolder, 'orders.jsonl'), 'utf8').split('\n')
    : []
  ).filter((line) => line && JSON.parse(line).prompt === prompt);

/** The tool in a session of its own, with an interpreter that dies at the given step. */
async function openSession(sessionId: string, dyingAt?: number) {
  const dataDir = join(folder.path, 'data');
  await mkdir(dataDir, { recursive: true });
  const provider = {
    id: 'p',
    enabled: true,
    vendorKey: 'tessary',
    baseUrl: `${service.url}/v1`,
    authKind: 'api_key',
  };
  // Plain data, because one test sends these answers to another process as JSON.
  const answers = {
    'settings.get': { defaultProviderId: 'p' },
    'session.get': { session: {} },
    'providers.get': { provider },
    'providers.getSecret': { value: service.key },
    'session.getScratchPath': { path: join(dataDir, 'scratch', sessionId) },
    'session.getInheritedPaths': { paths: [] },
  };
  const host = createFakeHost(answers as never);
  const script = join(process.cwd(), 'resources/skills/tessary/scripts/desktop.py');
  const network: MediaToolOptions['network'] = { withHttpProxy: (run) => run({}) };
  const options = { dataDir, script, network, backends: fakeBackends(() => host) };
  // Without a step the `python` option is left out, so `order` then works with the usual
  // interpreter. Steps count from 1, as 0 would be taken for none.
  const dying = createTool({
    ...options,
    ...(dyingAt && { python: ['python3', DYING_PYTHON, String(dyingAt)] as const }),
  });
  const whole = createTool(options);
  // Turns the tool's answer into one shape: content that is no record becomes an empty one, and
  // `text` holds all of it for searching. A call without a signal gets one that never aborts.
  const ask = async (
    tool: typeof whole,
    toolCallId: string,
    args: object,
    signal?: AbortSignal,
  ) => {
    const call = { sessionId, toolCallId, args, signal: signal ?? new AbortController().signal };
    const { ok, errorCode, content } = await tool(call);
    return { ok, errorCode, content: record(content) ?? {}, text: JSON.stringify(content) };
  };
  return {
    answers,
    options: { dataDir, script },
    order: (toolCallId: string, args: object, signal?: AbortSignal) =>
      ask(dying, toolCallId, args, signal),
    recover: (toolCallId: string, args: object) => ask(whole, toolCallId, args),
  };
}

/** Every file that an answer names is there, as a whole. */
function filesIn({ result }: { result?: unknown }): string[] {
  // A missing file throws here, and one of 1000 bytes or less is left out, so the callers' check
  // of the length fails in that case.
  const { file, images } = record(result) ?? {};
  const files = [file, ...(Array.isArray(images) ? images.map((image) => image.file) : [])];
  return files.filter((path) => typeof path === 'string' && readFileSync(path).length > 1000);
}

it.skipIf(!hasPython).each([
  { operation: 'image', more: { count: 2 }, fetch: 'image-download' },
  { operation: 'video-create', more: {}, fetch: 'video-download' },
])('pays once when the script is killed at any step of "$operation"', async (row) => {
  const { operation, more, fetch } = row;
  const { count = 1 } = more;
  const outcomes = { never: 0, recovered: 0, whole: 0 };

  // Orders with an interpreter that dies at this step, then tries to recover with one that
  // doesn't. Each step has its own prompt and session, so that steps running side by side don't
  // count each other's orders.
  async function dieAt(step: number) {
    const prompt = `${operation} ${step}`;
    const session = await openSession(`${operation}-${step}`, step);
    const first = await session.order('first', { operation, prompt, ...more });
    if (first.ok) {
      expect(filesIn(first.content)).toHaveLength(count);
      outcomes.whole += 1;
    } else {
      const { receipt } = record(first.content.recovery) ?? {};
      // Repeats the same call id, which must be refused and not ordered anew.
      const again = await session.order('first', { operation, prompt, ...more });
      expect(again.errorCode).toBe('MEDIA_ALREADY_STARTED');
      // A script that died very early leaves no receipt. Then `second` is undefined, and the check
      // below passes only if nothing was ordered.
      const second = receipt
        ? await session.recover('second', { operation: fetch, receipt })
        : undefined;
      // A result that was under way when the script died may have arrived since.
      const ordered = ordersOf(prompt).length;
      const wasOrdered = ordered > 0;
      // The step is part of both lists so that a failure shows it. If step 3 left no receipt, `[3,
      // false, '']` is compared with `[3, false, anything]`, which holds. With a receipt but no
      // order, the answer must say that nothing was paid.
      expect([step, second?.ok ?? false, second?.text ?? '']).toEqual([
        step,
        wasOrdered,
        second && !wasOrdered ? expect.stringContaining('nothing was paid') : expect.anything(),
      ]);
      // Compared with the orders made and not with `count`: if one of two pictures was ordered
      // before the death, one file is right.
      if (second?.ok) expect(filesIn(second.content)).toHaveLength(ordered);
      outcomes[wasOrdered ? 'recovered' : 'never'] += 1;
    }
    expect(ordersOf(prompt).length).toBeLessThanOrEqual(count);
  }

  // Goes on in rounds, steps 1 to 8, then 9 to 16, until a run gets through because its step lies
  // beyond the script's last. Thus the number of steps needn't be known here. Inside the callback
  // `more` is the index from 0 to 7, not the row's extra arguments.
  for (let step = 1; outcomes.whole === 0; step += SIDE_BY_SIDE) {
    await Promise.all(Array.from({ length: SIDE_BY_SIDE }, (_, more) => dieAt(step + more)));
  }
  // Guards against a loop that proves nothing: at least three deaths must fall before the payment
  // and three after it.
  expect(outcomes.never).toBeGreaterThan(2);
  expect(outcomes.recovered).toBeGreaterThan(2);
});

it.skipIf(!hasPython)(
  'waits for what was paid for when the service dies, and orders nothing in its place',
  async () => {
    const prompt = 'a fox (the service dies)';
    const session = await openSession('dying-service');
    // Listens before ordering, as an exit that came earlier would be missed. The test doesn't stop
    // the service itself, it only waits for the end.
    const died = once(service.process, 'exit');
    const order = session.order('first', { operation: 'image', prompt, count: 1 });
    await died;
    // Uses the same folder, so the log of orders goes on. The session still has the address it was
    // opened with, so the new service has to be reachable there. Assigning the shared variable
    // lets later sessions and `afterAll` use the one that runs.
    service = await startService(serviceFolder);
    const { content } = await order;
    expect(filesIn(content)).toHaveLength(1);
    expect(ordersOf(prompt)).toHaveLength(1);
    const { receipt } = record(content.recovery) ?? {};
    const bill = await session.order('second', { operation: 'billing', receipt });
    expect(bill.content.result).toMatchObject({ orders: [{ kind: 'picture', cost: 20_000 }] });
  },
);

it.skipIf(!hasPython)(
  'tells of an order whose answer nobody got before it sends another',
  async () => {
    const session = await openSession('stopped');
    const stop = new AbortController();
    const order = { operation: 'video-create', prompt: 'waves' };
    const stopped = session.order('first', order, stop.signal);
    // Aborts only once the order is in the log, so that it is paid for but its answer is lost.
    await vi.waitFor(() => expect(ordersOf('waves')).toHaveLength(1));
    stop.abort();
    expect((await stopped).errorCode).toBe('CANCELLED');

    // The arguments are the same but the call id is new, so the tool has to recognise the order
    // left open and hand over its receipt.
    const again = await session.order('second', order);
    expect(again).toMatchObject({ errorCode: 'MEDIA_ORDER_UNREPORTED' });
    const { receipt } = record(again.content.recovery) ?? {};
    const film = await session.order('third', { operation: 'video-download', receipt });
    expect(filesIn(film.content)).toHaveLength(1);
    expect(ordersOf('waves')).toHaveLength(1);
    // Once the first film has been fetched, the same order is a new wish and goes through.
    expect((await session.order('fourth', order)).ok).toBe(true);
  },
);

it.skipIf(!hasPython)('keeps a receipt that another program of Windows looks into', () => {
  // Replaces `os.replace` by one that is refused twice and works from the third call on, so
  // `receipts.write` has to keep trying. A failure of the script shows up below, where the receipt
  // is read.
  const script = `
import os, receipts, sys
replace, refusals = os.replace, [PermissionError(), PermissionError()]
def refuse(*paths):
    if refusals: raise refusals.pop()
    replace(*paths)
os.replace = refuse
receipts.write(sys.argv[1], {"order": 1})`;
  const path = join(folder.path, 'receipt.json');
  // Python finds `receipts` in the working directory when it runs code given by `-c`. `-B` keeps
  // it from leaving compiled files among the resources.
  const cwd = join(process.cwd(), 'resources/skills/tessary/scripts');
  spawnSync('python3', ['-B', '-c', script, path], { cwd });
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ order: 1 });
});

it.skipIf(!hasPython)(
  'fetches a picture from where the service has put it, and takes nothing else for one',
  async () => {
    const picture = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex');
    let isThere = false;
    const keys: unknown[] = [];
    // Answers each request with the picture's address, except one for the picture itself, which
    // gets text until `isThere` is set. The port is chosen on listening, so the address is put
    // together per request.
    const server = createServer(({ url, headers }, response) => {
      const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/made.png`;
      if (url !== '/made.png') return response.end(JSON.stringify({ data: [{ url: address }] }));
      keys.push(headers.authorization);
      return response.end(isThere ? picture : 'Come back later');
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    onTestFinished(() => void server.close());
    const out = join(folder.path, 'made.png');
    const run = async (...args: string[]) => {
      const script = join(process.cwd(), 'resources/skills/tessary/scripts/desktop.py');
      const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
      const env = { ...process.env, TESSARY_BASE_URL: base, TESSARY_API_KEY: 'key' };
      const program = spawn('python3', ['-B', script], { env });
      // Starts reading before the exit is awaited, so that a full pipe can't hold up the program.
      const said = text(program.stderr);
      program.stdin.end(JSON.stringify({ script: 'image', args, prompt: 'a fox' }));
      const [code] = await once(program, 'exit');
      return { code, said: await said };
    };
    const order = await run('generate', '--out', out, '--model', 'm');
    expect(order).toMatchObject({ code: 1, said: expect.stringContaining('no picture') });
    isThere = true;
    // Downloads by the request file that the failed order left beside its output, without
    // generating again.
    expect(await run('download', `${out}.request.json`)).toEqual({ code: 0, said: '' });
    expect(readFileSync(out)).toEqual(picture);
    // The key belongs to the service and must not go along to the picture's address. An empty set
    // would fail too, so this also shows that the picture was asked for.
    expect(new Set(keys)).toEqual(new Set([undefined]));

    // A folder with the output's name makes writing fail. The script must say so in one line and
    // leave no partial file.
    await mkdir(join(folder.path, 'taken.png'));
    const unwritable = await run('generate', '--out', join(folder.path, 'taken.png'), '--model=m');
    expect(unwritable.said).toMatch(/^\S+taken\.png can't be written: [\w ]+\.\n$/);
    expect(existsSync(join(folder.path, 'taken.png.part'))).toBe(false);
  },
);

it.skipIf(!hasPython)('makes several pictures, going by those of the session', async () => {
  const session = await openSession('several');
  const first = await session.order('first', { operation: 'image', prompt: 'a hare', count: 3 });
  const images = filesIn(first.content);
  expect(images).toHaveLength(3);
  const order = { operation: 'image', prompt: 'at night', ratio: '16:9', images };
  expect(filesIn((await session.order('second', order)).content)).toHaveLength(1);
  // An input from outside the session's files must be refused before anything is sent, hence no
  // order in the log.
  const elsewhere = { operation: 'image', prompt: 'stolen', images: ['/etc/hostname'] };
  expect((await session.order('third', elsewhere)).errorCode).toBe('MEDIA_INPUT_OUTSIDE_ROOT');
  expect(ordersOf('stolen')).toHaveLength(0);
});

it.skipIf(!hasPython)('finishes what was ordered when the desktop is killed', async () => {
  const order = { operation: 'video-create', prompt: 'a harbour' };
  const session = await openSession('killed');
  // Runs the tool in a process of its own, because killing the test's process would end the test.
  // Its host just looks up the answers passed as JSON.
  const desktop = await createSourceProgram(`
    import { createPlatformMediaTool } from './src/main/media/index.ts';
    const { options, answers, args } = JSON.parse(process.argv[2]);
    const host = { call: async (name) => answers[name] };
    const backends = { getHost: () => host };
    const network = { withHttpProxy: (run) => run({}) };
    const tool = createPlatformMediaTool({ ...options, backends, network });
    const { signal } = new AbortController();
    await tool({ sessionId: 'killed', toolCallId: 'first', args, signal });
  `);
  const { options, answers } = session;
  const program = desktop.start([JSON.stringify({ options, answers, args: order })]);
  // Kills only after the order is logged. `SIGKILL` can't be caught, so the program has no chance
  // to tidy up or to pass on the result.
  await vi.waitFor(() => expect(ordersOf(order.prompt)).toHaveLength(1));
  program.kill('SIGKILL');
  await desktop.dispose();

  const again = await session.order('second', order);
  expect(again.errorCode).toBe('MEDIA_ORDER_UNREPORTED');
  // The refusal names a file of the first call, and the film has to appear beside it with no
  // download being asked for. This `folder` hides the shared one within the test.
  const folder = dirname(String(record(again.content.recovery)?.invocation));
  await vi.waitFor(() => expect(existsSync(join(folder, 'video.mp4'))).toBe(true));
  expect(ordersOf(order.prompt)).toHaveLength(1);
});
