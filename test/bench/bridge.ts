// How fast a page and the main process talk over the bridge, against the debugging protocol's own
// binding in the same page. Headless without a display.
import { createShell } from '#platform/chromium';
import { pageFolder } from '#test/pages';

/**
 * This many loops call at the same time when the rate is measured, each waiting for its own answer
 * before it calls again.
 */
const CALLERS = 64;
const SECONDS = 2;
const BURST = 5_000;
const LARGE = 64 * 1024 * 1024;

const files = pageFolder({ 'app/index.html': '<!doctype html><title>Bench</title>' });
const shell = createShell({ applicationPath: files.path(''), endProcess: () => {} });
shell.application.setFolder('userData', files.path('data'));
shell.requests.handle('echo', (_sender, value) => value);
// Bytes and text both have a `length`, so one handler can confirm the arrival of either.
shell.requests.handle('size', (_sender, value) => (value as Uint8Array | string).length);
shell.requests.handle('bytes', (_sender, size) => new Uint8Array(Number(size)));
shell.requests.handle('text', (_sender, size) => 'x'.repeat(Number(size)));
const { page } = shell.windows.create({
  title: 'Bench',
  size: { width: 800, height: 600 },
  page: { bridge: { path: files.path('bridge.js') } },
});
await page.loadFile(files.path('app/index.html'));

await page.debugger.attach();
await page.debugger.send('Runtime.enable');
// Puts a function `raw` into the page that takes one string; each call of it comes back as the
// event handled below.
await page.debugger.send('Runtime.addBinding', { name: 'raw' });
page.debugger.onMessage(({ method, params }) => {
  if (method !== 'Runtime.bindingCalled') return;
  const { name, payload } = params as { name: string; payload: string };
  if (name !== 'raw') return;
  const [id, value] = JSON.parse(payload);
  // The answer goes back as a script: a payload of `[7,"x"]` becomes `answered(7, "x")`, which
  // settles the promise waiting under 7.
  const expression = `answered(${id}, ${JSON.stringify(value)})`;
  page.debugger.send('Runtime.evaluate', { expression });
});
// Gives the page two functions that are called alike, so one measurement fits both ways. Answers
// can come in any order, so each raw call waits under its own number. The closing `0` keeps the
// result of the script a plain number.
await page.evaluate(`{
  const waiting = new Map();
  let last = 0;
  globalThis.answered = (id, value) => { waiting.get(id)(value); waiting.delete(id); };
  globalThis.callRaw = (value) => new Promise((resolve) => {
    waiting.set(++last, resolve);
    raw(JSON.stringify([last, value]));
  });
  globalThis.callBridge = (value) => bridge.invoke('echo', value);
  0;
}`);

/**
 * `alone` is the milliseconds of one call with no other under way, and `rate` is calls per second
 * with all callers busy. `half` and `all` are the milliseconds until that share of a burst was
 * answered.
 */
interface Result {
  alone: number;
  rate: number;
  half: number;
  all: number;
}

/**
 * The first 500 calls only warm things up and are not timed. The next 500 run one by one, so 100
 * ms for them would mean 0.2 ms each. In the burst, times are noted as answers arrive and are thus
 * in rising order already, so index 2500 stands for half of 5,000.
 */
const measure = (call: string) =>
  page.evaluate(`(async () => {
    const value = { sessionId: 'a1b2', text: 'A sentence of common length, as most are.', n: 7 };
    for (let i = 0; i < 500; i += 1) await ${call}(value);
    let began = performance.now();
    for (let i = 0; i < 500; i += 1) await ${call}(value);
    const alone = (performance.now() - began) / 500;
    began = performance.now();
    let calls = 0;
    const work = async () => {
      while (performance.now() - began < ${SECONDS * 1000}) { await ${call}(value); calls += 1; }
    };
    await Promise.all(Array.from({ length: ${CALLERS} }, work));
    const rate = calls / ${SECONDS};
    began = performance.now();
    const times = [];
    await Promise.all(Array.from({ length: ${BURST} }, () =>
      ${call}(value).then(() => times.push(performance.now() - began))));
    return { alone, rate, half: times[${BURST / 2}], all: times.at(-1) };
  })()`) as Promise<Result>;

const show = (name: string, { alone, rate, half, all }: Result) =>
  console.log(
    `${name.padEnd(18)}${Math.round(rate).toString().padStart(7)} calls/s` +
      `${alone.toFixed(2).padStart(8)} ms alone` +
      `${half.toFixed(0).padStart(6)} ms for half of ${BURST}${all.toFixed(0).padStart(6)} for all`,
  );

const rounds: { raw: Result; bridge: Result }[] = [];
// Both ways are measured in every round, one right after the other, so that a busy spell of the
// machine is likelier to touch both.
for (let round = 0; round < 3; round += 1) {
  rounds.push({ raw: await measure('callRaw'), bridge: await measure('callBridge') });
}
// Sorting by ratio puts the typical round in the middle: 0.8, 0.5 and 0.6 become 0.5, 0.6 and 0.8,
// and index 1 takes 0.6. Both results then come from the same round.
rounds.sort((a, b) => a.bridge.rate / a.raw.rate - b.bridge.rate / b.raw.rate);
const typical = rounds[1];
if (!typical) throw new Error('nothing was measured');
show('protocol binding', typical.raw);
show('bridge', typical.bridge);
console.log(`ratio of the rates ${(typical.bridge.rate / typical.raw.rate).toFixed(2)}`);

const pushes = await (async () => {
  await page.evaluate(`{
    heard = 0;
    bridge.on('push', () => { heard += 1; });
    0;
  }`);
  const began = performance.now();
  for (let sent = 0; sent < 50_000; sent += 1) {
    page.send('push', { n: sent, text: 'a piece of a reply' });
    // After every 50 pushes the loop lets the process handle its other events; otherwise sending
    // would hold them up until the end.
    if (sent % 50 === 49) await new Promise(setImmediate);
  }
  // The clock runs until the page has heard the pushes, not just until they are sent. The count
  // has to come out at exactly 50,000 for the loop to end.
  while ((await page.evaluate('heard')) !== 50_000);
  return 50_000 / ((performance.now() - began) / 1000);
})();
console.log(`pushes             ${Math.round(pushes).toString().padStart(7)} a second`);

/**
 * Times one large transfer, including the making of the data. The script returns only a length,
 * which must equal `LARGE`, so a shortened transfer throws instead of giving a good time.
 */
const time = async (name: string, script: string) => {
  const began = performance.now();
  const size = await page.evaluate(script);
  if (size !== LARGE) throw new Error(`${name}: ${size} arrived`);
  console.log(`${name.padEnd(30)}${(performance.now() - began).toFixed(0).padStart(6)} ms`);
};
await time(
  '64 MiB of bytes to the main process',
  `bridge.invoke('size', new Uint8Array(${LARGE}))`,
);
await time('64 MiB of text to the main process', `bridge.invoke('size', 'x'.repeat(${LARGE}))`);
// Here the main process makes the data and the page reports its length, the reverse of the two
// transfers above.
await time('64 MiB of bytes to the page', `bridge.invoke('bytes', ${LARGE}).then((b) => b.length)`);
await time('64 MiB of text to the page', `bridge.invoke('text', ${LARGE}).then((b) => b.length)`);

// The shell keeps its user data inside the folder, so it is shut down before the folder is
// removed.
await shell.dispose();
files.remove();
