// How much later a prompt reaches the agent on another machine, how evenly its words come from there,
// and how long a machine with many sessions takes to open: over a line of 200 ms there and back, beside
// the same at home.
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import process from 'node:process';
import { createMainEvents, gatherWords } from '#main/core';
import { createMemoryShell } from '#platform/memory';
import type { AgentEventEnvelope } from '#shared/chat';
import type { RacpEvent } from '#shared/racp';
import { compare } from '#test/compare';
import { temporaryFolder } from '#test/host-core';
import { connectDesktop, installRemoteHost } from '#test/remote-host';
import { startService } from '#test/service';
import { openSlowLine } from '#test/slow-line';
import { exchangePairingToken } from '../../src/main/remote/client/index.ts';
import { createRemoteHostConnection } from '../../src/main/remote/connection.ts';
import { createBackendRouter } from '../../src/main/remote/router.ts';

/**
 * Applied in both directions, which makes the 200 ms there and back.
 */
const ONE_WAY_MS = 100;
const PROMPTS = 12;
const SPEECH = 'be slow for 2 seconds, then say done';

const folder = temporaryFolder();
const service = await startService(join(folder.path, 'service'), { TESSARY_MODEL_SPEED: '1' });
// Has to be set before atHome imports the application, which reads the service's address while it
// loads.
Object.assign(process.env, {
  WEXA_DESKTOP_DATA_DIR: join(folder.path, 'data'),
  // Nobody is there to be asked whether to quit.
  WEXA_DESKTOP_BOOT_PROBE: '1',
  TESSARY_SERVICE_URL: service.url,
  TESSARY_SERVICE_KEY_FILE: service.keyFile,
  TESSARY_SERVICE_ACCOUNT_FILE: service.accountFile,
});

/** A prompt on its way: when the agent's first event was heard, and when each piece of its words. */
interface Heard {
  /**
   * Milliseconds from just before the prompt is sent to the first agent_start.
   */
  first: number;
  /**
   * Milliseconds between neighbouring message updates, one fewer than there are updates.
   */
  gaps: number[];
}

/** Listens until the turn has ended. */
function hear(prompt: (listen: (event: unknown) => void) => Promise<unknown>): Promise<Heard> {
  // The outcome comes from the events, not from what the prompt's promise resolves to; that
  // promise matters just when it fails, which rejects this one.
  return new Promise((resolve, reject) => {
    const began = performance.now();
    const words: number[] = [];
    let first = 0;
    prompt((event) => {
      const { type } = event as { type?: string };
      // Keeps the first start if there are several, as ||= assigns nothing once the value is no
      // longer 0.
      if (type === 'agent_start') first ||= performance.now() - began;
      if (type === 'message_update') words.push(performance.now());
      if (type !== 'agent_end') return;
      // The slice is shifted by one, so words[place] is the update before "at". Updates at 10, 30
      // and 70 give gaps of 20 and 40; fewer than two give none.
      resolve({ first, gaps: words.slice(1).map((at, place) => at - (words[place] ?? at)) });
    }).catch(reject);
  });
}

async function atHome() {
  // The service's address is read when its rules are loaded.
  const { createApplication } = await import('../../src/main/composition/application.ts');
  const shell = createMemoryShell();
  const programs = join(process.cwd(), 'dist');
  const application = createApplication({ shell, programs, env: process.env });
  // Goes on when the application reports that it has booted, and fails if its start does.
  await new Promise((booted, failed) => application.start(booted).catch(failed));
  const { session } = await application.invokeInternal('sessionCreate', {});
  // The application's events are subscribed to once, and each prompt puts its own listener here. A
  // second prompt before the first has ended would take over its events.
  let listen: (event: unknown) => void = () => {};
  // Events pass through gatherWords before they are heard, so the times at home are taken behind
  // it.
  const tell = gatherWords((_key, payload) => listen((payload as AgentEventEnvelope).event));
  application.events.agent.event(({ envelope }) => tell('agentMessage', envelope));
  return {
    prompt: (content: string) =>
      hear((listener) => {
        listen = listener;
        return application.invokeInternal('agentPrompt', { sessionId: session.id, content });
      }),
    end: () => shell.application.quit(),
  };
}

/** A machine at the other end of the line, with so many sessions. */
async function elsewhere(name: string, sessionCount: number) {
  const host = installRemoteHost(join(folder.path, name), { TESSARY_SERVICE_URL: service.url });
  const { url, pairingToken } = await host.start();
  await host.enterKey(service.key);
  // The line leads to the port of the host just started. Whoever connects to the line's own port
  // instead of the host's gets the delay.
  const line = await openSlowLine(Number(new URL(url).port), ONE_WAY_MS);
  const clientInfo = { name: 'a benchmark', version: '1' };
  const token = await exchangePairingToken({ url, pairingToken, label: name, clientInfo });
  // This connection goes straight to the host, so that pairing and as many as 999 forks don't have
  // to wait for the slow line.
  const near = await connectDesktop(url, token);
  const [session] = (await near.request('session/list')).sessions;
  const sessionId = session?.id ?? '';
  // Counts from 1 because the session that is forked is there already: 10 sessions take nine
  // forks.
  for (let count = 1; count < sessionCount; count += 1) {
    await near.request('session/fork', { sessionId });
  }
  near.close();
  // Makes a new connection through the line at each call; whoever asked for it closes it.
  const far = () => connectDesktop(`ws://127.0.0.1:${line.port}/v1/racp/ws`, token);

  return {
    async prompt(text: string) {
      const { request, subscribe, close } = await far();
      // Answered before hear starts its clock, so connecting and subscribing are not part of the
      // time until the first event.
      await request('events/subscribe', { scope: 'session', sessionId });
      const heard = await hear((listen) => {
        // The listener is attached before the turn is started, so its first events are not missed.
        // A payload without an event becomes an empty object, whose missing type hear passes over.
        subscribe(({ payload }: RacpEvent) => listen((payload as { event?: unknown }).event ?? {}));
        return request('turn/start', { sessionId, input: { text }, context: { requestId: text } });
      });
      close();
      return heard;
    },
    async open() {
      // The clock starts before the connection is made, so connecting over the line is part of
      // opening a machine.
      const began = performance.now();
      const { client, close } = await far();
      // Router and events are new each time, so no opening finds anything there from the one
      // before.
      const connection = createRemoteHostConnection({
        hostKey: name,
        label: name,
        client,
        router: createBackendRouter({}),
        events: createMainEvents(),
        sendToRenderer() {},
      });
      await connection.open();
      const taken = performance.now() - began;
      // A quick opening that lacks sessions must not pass for a good one. The time has been taken
      // by then, so neither the check nor closing counts.
      if (connection.sessions().length !== sessionCount) throw new Error('sessions are missing');
      close();
      return taken;
    },
    async end() {
      line.close();
      await host.end();
    },
  };
}

/**
 * toSorted returns a new array, so the callers' values keep their order.
 */
const sorted = (values: number[]) => values.toSorted((left, right) => left - right);
/**
 * The value at a share of the ranks, without interpolation: of 12 values a share of 0.5 gives
 * index 5, the sixth smallest. No values give NaN.
 */
const at = (values: number[], share: number) =>
  sorted(values)[Math.floor((values.length - 1) * share)] ?? Number.NaN;

/** What the line takes there and back, with nobody at its end who does anything. */
async function roundTrip(): Promise<number> {
  const echo = createServer((socket) => socket.pipe(socket)).listen(0, '127.0.0.1');
  await once(echo, 'listening');
  const line = await openSlowLine((echo.address() as AddressInfo).port, ONE_WAY_MS);
  // Without this, the system may hold back small writes to join them with later ones, which would
  // lengthen the trip.
  const socket = connect(line.port, '127.0.0.1').setNoDelay();
  const times: number[] = [];
  for (let round = 0; round < 10; round += 1) {
    const began = performance.now();
    // One byte cannot be split, so a single "data" event is the whole echo.
    socket.write('.');
    await once(socket, 'data');
    times.push(performance.now() - began);
  }
  line.close();
  echo.close();
  return at(times, 0.5);
}

const home = await atHome();
const few = await elsewhere('few', 10);
const many = await elsewhere('many', 1000);

const here: Heard[] = [];
const there: Heard[] = [];
// One prompt on each side goes unrecorded, so the costs of a very first prompt stay out of the
// results.
await home.prompt('say hello');
await few.prompt('say hello');
// Both sides take turns, so a machine that slows down over time affects them alike.
for (let round = 0; round < PROMPTS; round += 1) {
  here.push(await home.prompt(SPEECH));
  there.push(await few.prompt(SPEECH));
}
const firsts = (heard: Heard[]) =>
  at(
    heard.map(({ first }) => first),
    0.5,
  );
/**
 * The difference of the medians, shown below as a multiple of the measured trip: 250 ms later over
 * a trip of 200 ms is 1.25 round trips.
 */
const later = firsts(there) - firsts(here);
console.log(
  `A prompt until the agent begins, as its user sees it: ${firsts(here).toFixed(0)} ms at home; ` +
    `elsewhere ${(later / (await roundTrip())).toFixed(2)} round trips later`,
);
const gaps = (heard: Heard[]) => heard.flatMap((one) => one.gaps);
const shares = Array.from({ length: 1000 }, (_, place) => place / 1000);
/**
 * Compares gaps of the same rank, not of the same word: the median with the median, the longest
 * with the longest. Of 1,000 ranks, 973 within the limit are shown as 97.3 %.
 */
const even = shares.filter((share) => at(gaps(there), share) <= 1.5 * at(gaps(here), share));
console.log(
  `Gaps between its words: median ${at(gaps(here), 0.5).toFixed(0)} ms at home and ` +
    `${at(gaps(there), 0.5).toFixed(0)} ms elsewhere; by rank, ${(even.length / 10).toFixed(1)} % are ` +
    'at most 1.5 times as long there',
);
await compare('Opening a machine', { '10 sessions': few.open, '1,000 sessions': many.open }, 7);

home.end();
await few.end();
await many.end();
// Home and both machines use this service, so it is stopped after them.
await service.stop();
folder.remove();
