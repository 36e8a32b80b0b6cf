/*
 * Runs the image tool from call to saved file, with real temporary folders, a fake host and a
 * stubbed global fetch in place of the service. The mock `sent` is shared by the whole suite and
 * sees orders, lookups by name and downloads alike, so tests tell them apart by method, header or
 * address. `setUp` gives a test its own folder and several ways to call: stoppable, unstoppable,
 * or through a newly built tool. Many tests make several calls on one folder, because an order
 * that was cut short has to turn up in a later call.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { TESSARY_BASE_URL } from '#shared/models';
import { PublicNetworkPolicyError } from '#shared/network';
import { createFakeHost, type FakeHost, fakeBackends } from '#test/fake-host';
import { createImageGenerationTool, type ImageDiagnosticRecord } from './tool.ts';

/**
 * readPicture asks a PNG for its type, 24 bytes and a header name at offset 12, so no pixels are
 * needed here.
 */
const PNG = Buffer.from('89504e470d0a1a0a0000000d4948445200000001000000010806000000', 'hex');
/**
 * Walks through hasCompleteJpeg to its end marker. Without the last two bytes the scan runs out of
 * data and the picture counts as incomplete, which the row about half a picture relies on.
 */
const JPEG = Buffer.from('ffd8ffc000040000ffda000201ff00ffd9', 'hex');

/**
 * Answers with the picture itself, so askFor decodes it without a download. Call it anew for each
 * reply, since the body of a Response can be read only once.
 */
const answerWith = (bytes: Buffer) =>
  Response.json({ data: [{ b64_json: bytes.toString('base64') }] });
/**
 * Calls pile up in it until the next reset, so a test with two halves either resets it between
 * them or counts both.
 */
const sent = vi.fn<typeof fetch>();
/** The names of all orders. Asking for one by its name costs nothing. */
const ordered = () =>
  sent.mock.calls
    .filter(([, request]) => request?.method === 'POST')
    .map(([, request]) => new Headers(request?.headers).get('idempotency-key'));

beforeEach(() => {
  // The reset drops the calls of the test before as well as its replies; otherwise `ordered` would
  // count those too.
  sent.mockReset().mockImplementation(async () => answerWith(PNG));
  vi.stubGlobal('fetch', sent);
  // Vitest runs the function that a beforeEach hook returns once the test is over.
  return () => vi.unstubAllGlobals();
});

/**
 * Its own list of models is empty, and orders still go through: platformMediaModelBindings offers
 * the platform's image models all the same.
 */
const service = {
  id: 'p',
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
  models: [],
};

/**
 * The given answers are spread last, so each replaces the default of the same name. A test passes
 * a function where the answer has to change between calls.
 */
async function setUp(answers: FakeHost['answers'] = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'pictures-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const [dataDir, projectPath] = [join(folder, 'data'), join(folder, 'project')];
  await Promise.all([mkdir(dataDir), mkdir(projectPath)]);
  const host = createFakeHost({
    'settings.get': { defaultProviderId: 'p' } as never,
    'session.get': { session: { projectPath } } as never,
    'providers.get': { provider: service } as never,
    'providers.getSecret': { value: 'key' },
    'session.getScratchPath': { path: join(dataDir, 'scratch', 's') },
    'session.getInheritedPaths': { paths: [] },
    ...answers,
  });
  const diagnostics: ImageDiagnosticRecord[] = [];
  // Each start builds a tool with an order book of its own. Two tools on one folder share only
  // what is on disk, as the application does before and after a restart.
  const start = () =>
    createImageGenerationTool({
      dataDir,
      backends: fakeBackends(() => host),
      onDiagnostic: (diagnostic) => diagnostics.push(diagnostic),
    });
  // The signal is fixed here and not at each call: all calls through one `callsOf` stop together.
  // Without a controller they get a fresh one that nobody can abort.
  const callsOf =
    (tool: ReturnType<typeof start>, { signal } = new AbortController()) =>
    (...items: { prompt: string; count?: number; images?: string[] }[]) =>
      tool({ sessionId: 's', toolCallId: 't', args: { items }, signal });
  const tool = start();
  const stop = new AbortController();
  return {
    folder,
    dataDir,
    projectPath,
    diagnostics,
    stop,
    make: callsOf(tool, stop),
    /** A later call, which nobody has stopped. */
    again: callsOf(tool),
    // Only the returned function is used later, so the new tool knows nothing of the orders that
    // the first one holds in memory.
    restart: () => callsOf(start()),
  };
}

// A count of two becomes two requests with `n` at 1, each saved under a name of its own, and the
// prompt is trimmed on the way.
it('keeps each picture in a file of the session', async () => {
  const { make, dataDir, diagnostics } = await setUp();
  const answer = await make({ prompt: ' a fox ', count: 2 });
  expect(answer).toMatchObject({
    ok: true,
    content: { kind: 'generated-images', providerId: 'p', modelId: 'gpt-image-2.5-flare' },
  });
  const files = await readdir(join(dataDir, 'scratch', 's'));
  expect(files).toEqual([expect.stringMatching(/^generated-[\w-]{36}\.png$/), expect.anything()]);
  expect(await readFile(join(dataDir, 'scratch', 's', files[0] ?? ''))).toEqual(PNG);
  const [address, request] = sent.mock.calls[0] ?? [];
  expect(String(address)).toBe(`${TESSARY_BASE_URL}/images/generations`);
  expect(JSON.parse(String(request?.body))).toMatchObject({ prompt: 'a fox', n: 1 });
  // toMatchObject compares arrays by length too, so this also says that there is one diagnostic
  // for each picture.
  expect(diagnostics).toMatchObject([{ outcome: 'succeeded' }, { stage: 'save_output' }]);
});

/**
 * Fails as Node's fetch does: a TypeError without a code, and the code one level down in its
 * cause. The rejection is made only when the reply is asked for, so none is left unhandled while
 * the table is built.
 */
const lost = (code: string) => () =>
  Promise.reject(Object.assign(new TypeError('fetch failed'), { cause: { code } }));

// The last column follows mayBePaid: a refused connection never reached the service and a 400 is a
// refusal, so both give false. A 502, or a 200 with a useless body, has a status outside 400 to
// 499 and gives true.
it.each<[string, () => Promise<Response>, string, boolean]>([
  ['hangs up', lost('ECONNRESET'), 'IMAGE_REQUEST_FAILED', true],
  ['is not there', lost('ECONNREFUSED'), 'IMAGE_REQUEST_FAILED', false],
  ['refuses the prompt', async () => new Response('', { status: 400 }), 'IMAGE_HTTP_400', false],
  ['fails', async () => new Response('', { status: 502 }), 'IMAGE_HTTP_502', true],
  ['sends a page', async () => new Response('<p>'), 'IMAGE_INVALID_RESPONSE', true],
  [
    'sends half a picture',
    async () => answerWith(JPEG.subarray(0, -2)),
    'IMAGE_INVALID_CONTENT',
    true,
  ],
])('orders nothing again when the service %s, and says what may be paid', async (...row) => {
  const [, reply, errorCode, mayBePaid] = row;
  // Looking the order up by name gets 404, which fetchOrderedPicture does not try again, so no
  // pause holds the test up.
  sent.mockImplementation(async (_, request) =>
    request?.method === 'POST' ? reply() : new Response('', { status: 404 }),
  );
  const answer = await (await setUp()).make({ prompt: 'a fox' });
  expect(ordered()).toHaveLength(1);
  expect(answer).toMatchObject({ ok: false, content: { results: [{ errorCode }] } });
  // Looks for words of MAY_BE_PAID in the tool; a new wording there has to be followed here.
  expect(JSON.stringify(answer).includes('Do not order them again')).toBe(mayBePaid);
});

// The answer holds an address in place of the data, so askFor takes its second branch and fetches
// once more.
it('fetches a picture from where it lies, unless the network policy forbids that', async () => {
  const place = 'https://pictures.example/1.png';
  sent.mockImplementation(async (address) =>
    String(address) === place ? new Response(PNG) : Response.json({ data: [{ url: place }] }),
  );
  expect(await (await setUp()).make({ prompt: 'a fox' })).toMatchObject({ ok: true });
  // The second call is the download. Were redirects followed, a picture's address could lead on to
  // one that was not judged.
  expect(sent.mock.calls[1]?.[1]).toMatchObject({ redirect: 'error' });

  // The refusal lies in the cause of a plain fetch error, and has to be found there to become
  // IMAGE_UNSAFE_URL.
  const cause = new PublicNetworkPolicyError('no', { reason: 'non-public-address' });
  sent.mockImplementation(async (address) => {
    if (String(address) === place) throw Object.assign(new TypeError('fetch failed'), { cause });
    return Response.json({ data: [{ url: place }] });
  });
  const refused = await (await setUp()).make({ prompt: 'a fox' });
  expect(refused).toMatchObject({ content: { results: [{ errorCode: 'IMAGE_UNSAFE_URL' }] } });
});

// Nine pictures are asked for in both halves, and at most two requests may go out before the rest
// are given up.
it('orders no more once the key was refused, or the user has stopped it', async () => {
  sent.mockImplementation(async () => new Response('', { status: 401 }));
  const refused = await (await setUp()).make({ prompt: 'a fox', count: 9 });
  expect(sent.mock.calls.length).toBeLessThanOrEqual(2);
  // Pictures given up because of the key must not read as if the user had cancelled them.
  expect(JSON.stringify(refused)).not.toContain('IMAGE_CANCELLED');

  const { make, stop } = await setUp();
  // The reset clears the calls of the first half, so that `ordered` below counts the second half
  // alone.
  sent.mockReset().mockImplementation(async () => {
    // Stops from within the request and throws the signal's reason, as fetch does when it is
    // aborted under way.
    stop.abort();
    throw stop.signal.reason;
  });
  const stopped = await make({ prompt: 'a fox', count: 9 });
  expect(ordered().length).toBeLessThanOrEqual(2);
  // Counts the code across the whole answer, so it has to appear exactly once for each of the nine
  // pictures.
  expect(JSON.stringify(stopped).match(/IMAGE_CANCELLED/g)).toHaveLength(9);
});

// Reading a pipe that nobody writes to would block for ever. The entry still counts as an order by
// its name, so the call reports it and orders nothing. Windows has no mkfifo.
it.skipIf(process.platform === 'win32')('waits for no pipe among its orders', async () => {
  const { make, dataDir } = await setUp();
  const scratch = join(dataDir, 'scratch', 's');
  await mkdir(scratch, { recursive: true });
  execFileSync('mkfifo', [join(scratch, 'generated-a.ordered')]);
  expect(await make({ prompt: 'a fox' })).toMatchObject({ errorCode: 'IMAGE_ORDER_UNREPORTED' });
});

// The request outlives the call that sent it: stopping ends the wait, not the order.
it('keeps what was ordered when the user stops it, and tells of it before it orders more', async () => {
  const { make, stop, dataDir, again } = await setUp();
  let deliver: (answer: Response) => void = () => {};
  sent.mockImplementation(
    () =>
      new Promise((answer) => {
        // Hands the resolver out, so the test decides when the service answers.
        deliver = answer;
      }),
  );
  const stopped = make({ prompt: 'a fox' });
  // `deliver` is set only once fetch has been called, so the stop must not come before that.
  await vi.waitFor(() => expect(ordered()).toHaveLength(1));
  stop.abort();
  expect(await stopped).toMatchObject({ content: { results: [{ mayBePaid: true }] } });

  // Starts before the answer is delivered, on the same tool, and so has to wait for the request
  // that is still open.
  const second = again({ prompt: 'a fox' });
  deliver(answerWith(PNG));
  const told = await second;
  expect(told).toMatchObject({
    errorCode: 'IMAGE_ORDER_UNREPORTED',
    content: { kind: 'generated-images', results: [{ status: 'succeeded' }] },
  });
  const { results } = told.content as { results: { path: string }[] };
  expect(await readFile(results[0]?.path ?? '')).toEqual(PNG);
  // One call in all: the picture came from the first request, with neither a new order nor a
  // lookup by name.
  expect(sent).toHaveBeenCalledTimes(1);

  sent.mockImplementation(async () => answerWith(PNG));
  expect(await again({ prompt: 'a fox' })).toMatchObject({ ok: true });
  // The late picture and the new one. Nothing else may stay in the folder once both orders are
  // settled.
  expect(await readdir(join(dataDir, 'scratch', 's'))).toHaveLength(2);
});

// An attempt without any answer has no status, which fetchOrderedPicture counts as 503, so it
// pauses and asks again. The pause is real time here, 1000 ms for the first.
it('gets a picture whose answer was lost with the line, once that is back', async () => {
  sent.mockImplementation(async (address) => {
    // The mock records a call before it runs the reply, so the first two calls fail and the third
    // is the first to succeed.
    const isBack = sent.mock.calls.length > 2;
    if (isBack && String(address).endsWith(`/images/${ordered()[0]}`)) return answerWith(PNG);
    throw new TypeError('fetch failed');
  });
  expect(await (await setUp()).make({ prompt: 'a fox' })).toMatchObject({ ok: true });
  expect(ordered()).toHaveLength(1);
});

// Neither 429 nor 402 says that there is no picture, so the order stays on the books through both
// and is asked for again.
it('brings a picture with the next call that came too late for its own, and pays once', async () => {
  const { make, again, dataDir } = await setUp();
  const scratch = join(dataDir, 'scratch', 's');
  sent.mockImplementation(async () => new Response('', { status: 429 }));
  // Applies to the first call alone, which is the order; what follows gets the 429 above.
  sent.mockImplementationOnce(lost('ECONNRESET'));
  const first = await make({ prompt: 'a fox' });
  expect(first).toMatchObject({ ok: false, content: { results: [{ mayBePaid: true }] } });
  // It has cost the last of the balance.
  sent.mockImplementation(async () => new Response('', { status: 402 }));
  // The first call has already told the agent of its order, so an unclear lookup does not hold
  // this one up: it orders, and is refused.
  await again({ prompt: 'a fox' });

  sent.mockImplementation(async () => answerWith(PNG));
  expect(await again({ prompt: 'a fox' })).toMatchObject({
    errorCode: 'IMAGE_ORDER_UNREPORTED',
    content: { results: [{ status: 'succeeded' }] },
  });
  // The second one was refused.
  expect(ordered()).toHaveLength(2);
  // Only the picture is left. Neither the order that was fetched nor the one that was refused
  // leaves a trace to report.
  expect(await readdir(scratch)).toHaveLength(1);
  expect(await again({ prompt: 'an owl' })).toMatchObject({ ok: true });
});

// The fake session names no provider, so the default of the settings decides, and it is read anew
// at each call.
it('brings a picture also after signing in anew, and keeps its order while somebody else works here', async () => {
  let providerId = 'first';
  const { make } = await setUp({
    'settings.get': () => ({ defaultProviderId: providerId }) as never,
  });
  // Orders are lost on the line, while lookups by name get the given reply.
  const answerOrders = (reply: () => Promise<Response>) =>
    sent.mockImplementation(async (_, request) =>
      request?.method === 'POST' ? lost('ECONNRESET')() : reply(),
    );
  answerOrders(async () => new Response('', { status: 429 }));
  await make({ prompt: 'a fox' });

  providerId = 'of-another-user';
  // The 404 comes under a provider that did not take the fox order, so it must not strike that
  // order off.
  sent.mockImplementation(async (_, request) =>
    request?.method === 'POST' ? answerWith(PNG) : new Response('', { status: 404 }),
  );
  expect(await make({ prompt: 'an owl' })).toMatchObject({ ok: true });

  providerId = 'second';
  answerOrders(async () => answerWith(PNG));
  expect(await make({ prompt: 'a fox' })).toMatchObject({
    errorCode: 'IMAGE_ORDER_UNREPORTED',
    content: { results: [{ status: 'succeeded' }] },
  });
  // The fox and the owl. The last call only fetched.
  expect(ordered()).toHaveLength(2);
});

// The first answer already said that the picture may be paid for, so a 404 now settles the matter
// silently. An order that the agent was never told of is reported even then, as the test of the
// application that died shows.
it('orders anew without a word when the service has nothing of what the agent knows to be missing', async () => {
  const { make } = await setUp();
  sent.mockImplementation(async (_, request) =>
    request?.method === 'POST' ? lost('ECONNRESET')() : new Response('', { status: 404 }),
  );
  expect(await make({ prompt: 'a fox' })).toMatchObject({ ok: false });
  sent.mockImplementation(async (_, request) =>
    request?.method === 'POST' ? answerWith(PNG) : new Response('', { status: 404 }),
  );
  expect(await make({ prompt: 'a fox' })).toMatchObject({ ok: true });
});

// The order is kept until its picture is on disk, so a failed save costs a lookup and not a second
// payment.
it('fetches a picture again that could not be saved, and leaves no half of it', async () => {
  const { make, dataDir } = await setUp();
  const scratch = join(dataDir, 'scratch', 's');
  sent.mockImplementation(async (_, request) => {
    // A folder in its place can't be written over.
    const name = new Headers(request?.headers).get('idempotency-key');
    // Only orders carry this header. Lookups by name leave the folder alone, so the later save can
    // succeed.
    if (name) await mkdir(join(scratch, `generated-${name}.png`));
    return answerWith(PNG);
  });
  expect(await make({ prompt: 'a fox' })).toMatchObject({
    content: { results: [{ errorCode: 'IMAGE_SAVE_FAILED', mayBePaid: true }] },
  });
  const files = await readdir(scratch);
  expect(files.filter((file) => file.endsWith('.part'))).toEqual([]);
  // Clears the way for the picture, which is saved under the same name again.
  await rm(join(scratch, files.find((file) => file.endsWith('.png')) ?? ''), { recursive: true });
  expect(await make({ prompt: 'a fox' })).toMatchObject({
    content: { results: [{ status: 'succeeded' }] },
  });
  expect(ordered()).toHaveLength(1);
});

// The last column counts the files left afterwards: the picture, or nothing, since an order that
// has been told of and has no picture is dropped.
it.each([
  ['shows the picture', async () => answerWith(PNG), { status: 'succeeded' }, 1],
  ['tells of it', async () => new Response('', { status: 404 }), { mayBePaid: true }, 0],
])('%s when the application died before an order was answered', async (...row) => {
  const [, reply, result, files] = row;
  const { dataDir, make, restart } = await setUp();
  // Never settles, so the first call is still open when the new tool takes over. It is started
  // without await for that reason.
  sent.mockImplementation(() => new Promise(() => {}));
  void make({ prompt: 'a fox' });
  await vi.waitFor(() => expect(ordered()).toHaveLength(1));
  const makeAnew = restart();
  sent.mockImplementation(reply);
  const told = await makeAnew({ prompt: 'a fox' });
  expect(told).toMatchObject({ ok: false, content: { results: [result] } });
  // Still the one order from before: the new tool asks by name and reports, but orders nothing.
  expect(ordered()).toHaveLength(1);
  expect(await readdir(join(dataDir, 'scratch', 's'))).toHaveLength(files);
});

// The results stand in the order of the items, so each code below belongs to the path at the same
// place in the list.
it('sends pictures of the session and its project, and no others', async () => {
  const { make, projectPath, folder, dataDir } = await setUp();
  await writeFile(join(projectPath, 'fox.jpg'), JPEG);
  await writeFile(join(projectPath, 'notes.png'), 'A text');
  await mkdir(join(projectPath, 'drafts'));
  await writeFile(join(folder, 'secret.png'), PNG);
  // The link lies within the project and its target does not; the target is what counts.
  await symlink(join(folder, 'secret.png'), join(projectPath, 'link.png'));
  // Has no extension, so its type can come only from its bytes.
  const attachment = `attachments/${'a'.repeat(64)}`;
  await mkdir(join(dataDir, 'attachments'));
  await writeFile(join(dataDir, attachment), PNG);

  const answer = await make(
    { prompt: 'at night', images: ['fox.jpg', attachment] },
    ...['../secret.png', 'link.png', 'none.png', 'notes.png', 'drafts', folder].map((path) => ({
      prompt: 'x',
      images: [path],
    })),
  );
  expect(answer).toMatchObject({
    content: {
      results: [
        { status: 'succeeded' },
        { errorCode: 'IMAGE_INPUT_OUTSIDE_ROOT' },
        { errorCode: 'IMAGE_INPUT_OUTSIDE_ROOT' },
        { errorCode: 'IMAGE_INPUT_NOT_FOUND' },
        { errorCode: 'IMAGE_INVALID_CONTENT' },
        { errorCode: 'IMAGE_INPUT_INVALID' },
        { errorCode: 'IMAGE_INPUT_OUTSIDE_ROOT' },
      ],
    },
  });
  // The six items with a bad input fail before anything is sent for them.
  expect(sent).toHaveBeenCalledTimes(1);
  const [address, request] = sent.mock.calls[0] ?? [];
  expect(String(address)).toBe(`${TESSARY_BASE_URL}/images/edits`);
  const form = request?.body as FormData | undefined;
  // With a single picture the field would be `image`; two or more go as `image[]`.
  const files = (form?.getAll('image[]') ?? []) as File[];
  expect(files.map(({ name, type }) => [name, type])).toEqual([
    ['input-0.jpg', 'image/jpeg'],
    ['input-1.png', 'image/png'],
  ]);
});

// Each row replaces one answer of the host, and the call has to end before the first request.
it.each<[string, FakeHost['answers'], string]>([
  ['a provider', { 'settings.get': {} as never }, 'IMAGE_NOT_CONFIGURED'],
  [
    'its model',
    { 'settings.get': { imageGeneration: { providerId: 'p', modelId: 'GPT-x' } } as never },
    'IMAGE_MODEL_UNAVAILABLE',
  ],
  ['a key', { 'providers.getSecret': { value: null } }, 'IMAGE_AUTH_FAILED'],
  ['its folder', { 'session.getScratchPath': { path: tmpdir() } }, 'INVALID_ARGUMENT'],
])('orders nothing without %s', async (_name, answers, errorCode) => {
  const answer = await (await setUp(answers)).make({ prompt: 'a fox' });
  const content = { kind: 'image-generation-error', errorCode };
  expect(answer).toMatchObject({ ok: false, errorCode, content });
  expect(sent).not.toHaveBeenCalled();
});
