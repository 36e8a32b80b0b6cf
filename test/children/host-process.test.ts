/*
 * Runs a HostProcess against small scripted children and checks what its callers see. Each test
 * hands startHost the source of a child, whose receive function gets the requests and whose send
 * writes a frame back. The tests then follow calls through relay or handshake: answers go to their
 * callers by id, limits of time and size fail a single call, and the loss of the child fails the
 * open ones. The exit promise tells how the child ended, and its intentional flag sets a disposal
 * apart from a crash or a kill for a restart.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type ChildExitInfo, HostProcess, type HostProcessOptions } from '#main/children';
import { isAlive } from '#test/alive';
import { scriptedChild } from '#test/scripted-child';

afterEach(() => {
  vi.useRealTimers();
});

/**
 * The options are spread last, so a test can replace a default, such as the binary's path by one
 * that doesn't exist.
 */
async function startHost(script: string, options: Partial<HostProcessOptions> = {}) {
  const host = new HostProcess({
    binaryPath: await scriptedChild(script),
    dataDir: '/data',
    onStderr: () => {},
    ...options,
  });
  // Registered before a test makes its first call, so a failing test leaves no child behind. It
  // also runs after the child has gone, so killing twice must do no harm.
  onTestFinished(() => host.killForRestart());
  // Nothing is awaited between the constructor and this listener, so even a child that fails to
  // start can't report its exit unheard.
  const exit = new Promise<ChildExitInfo>((resolve) => host.onExit(resolve));
  return { host, exit };
}

/**
 * Sends back the method and params it got, which shows what a call looks like on the wire.
 */
const ECHO =
  'function receive({ id, method, params }) { send({ id, result: { method, params } }); }';

describe('host-core', () => {
  it('answers in any order, whatever else it writes', async () => {
    // The child waits for three requests, then answers the third, the second and the first. The
    // first answer is cut after 50 characters, its rest follows 20 ms later, and its line ends in
    // CRLF, so the reader must join pieces and bear both line ends.
    const { host } = await startHost(`
      const ids = [];
      function receive({ id }) {
        ids.push(id);
        if (ids.length < 3) return;
        process.stdout.write('\\n  \\nno json\\n17\\n');
        send({ id: 'unknown', result: 0 });
        send({ id: ids[2], method: 'plans.changed', result: 'third' });
        send({ id: ids[1], error: { code: 1001, message: 'no', data: { errorCode: 'CONFLICT' } } });
        const last = JSON.stringify({ id: ids[0], result: 'fürst' }) + '\\r\\n';
        process.stdout.write(last.slice(0, 50));
        setTimeout(() => process.stdout.write(last.slice(50)), 20);
      }`);
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const notified = vi.fn();
    host.onNotification(notified);
    // The calls start together, since the child answers none of them before it has all three ids.
    // They are a, b and c in ids[0], ids[1] and ids[2].
    const calls = ['a', 'b', 'c'].map((method) => host.relay(method));
    expect(await Promise.allSettled(calls)).toEqual([
      { status: 'fulfilled', value: 'fürst' },
      {
        status: 'rejected',
        reason: expect.objectContaining({ message: 'no', code: 1001, errorCode: 'CONFLICT' }),
      },
      { status: 'fulfilled', value: 'third' },
    ]);
    // "no json" has 7 bytes. The blank lines and the bare 17, which is valid JSON but no object,
    // cause no warning.
    expect(warn).toHaveBeenCalledExactlyOnceWith(
      '[RPC] Invalid host-process NDJSON frame (7 bytes)',
    );
    // The third answer also carries a method, yet its id makes it an answer. The one with an
    // unknown id is dropped and isn't taken for a notification.
    expect(notified).not.toHaveBeenCalled();
  });

  it('may take longer over one answer than it may be silent', async () => {
    // One answer comes in 37 pieces, 100 ms apart, so it takes more than 3.5 seconds. The line is
    // complete only with the last piece, so pieces of a line have to count as a sign of life.
    const { host } = await startHost(
      `async function receive({ id, params }) {
        if (!params.slow) return;
        for (const piece of ['{"id":"' + id + '","result":"', ...'x'.repeat(35), '"}\\n']) {
          process.stdout.write(piece);
          await new Promise((resolve) => setTimeout(resolve, 100));
        }
      }`,
      { patience: () => 0.2 },
    );
    expect(await host.relay('long', { slow: true })).toHaveLength(35);
  });

  it('runs beside the proxy, on its data folder', async () => {
    // Set before the child starts, because a process gets its environment at its start.
    vi.stubEnv('HTTPS_PROXY', 'http://proxy.example');
    onTestFinished(() => {
      vi.unstubAllEnvs();
    });
    const { host } = await startHost(
      `function receive({ id }) {
        const { HTTPS_PROXY, WEXA_DESKTOP_DATA_DIR, EXTRA } = process.env;
        send({ id, result: [HTTPS_PROXY ?? null, WEXA_DESKTOP_DATA_DIR, EXTRA] });
      }`,
      { env: { EXTRA: 'yes' } },
    );
    // The proxy is missing although this process has it. The child turns undefined into null, as
    // JSON has no undefined.
    expect(await host.relay('env')).toEqual([null, '/data', 'yes']);
  });

  // Five tries are the limit. With busy at 4 the fifth id is answered, with 5 the fifth refusal
  // reaches the caller.
  it.each([
    { busy: 4, outcome: { status: 'fulfilled', value: 5 } },
    { busy: 5, outcome: { status: 'rejected', reason: { errorCode: 'HOST_OVERLOADED' } } },
  ])('is asked again while it is busy, $busy times', async ({ busy, outcome }) => {
    // The child counts distinct ids, so a retry under the old id would leave the size at 1 and
    // never be answered.
    const { host } = await startHost(`
      const ids = new Set();
      function receive({ id }) {
        ids.add(id);
        if (ids.size > ${busy}) send({ id, result: ids.size });
        else send({ id, error: { code: 1, message: 'busy', data: { errorCode: 'HOST_OVERLOADED' } } });
      }`);
    const [result] = await Promise.allSettled([host.relay('session.list')]);
    expect(result).toMatchObject(outcome);
  });

  it('lets a call time out, and drops its late answer', async () => {
    const { host } = await startHost(`
      let late;
      function receive({ id, method }) {
        if (method === 'slow') late = id;
        else { send({ id: late, result: 'late' }); send({ id, result: 'next' }); }
      }`);
    // The third argument is this call's own limit in milliseconds.
    await expect(host.relay('slow', {}, 20)).rejects.toThrow('host RPC timeout: slow');
    // The late answer is written ahead of this one, so it has been read by the time this call ends
    // and must not have settled it.
    expect(await host.relay('next')).toBe('next');
  });

  it('refuses a request of more than 64 MiB, and goes on', async () => {
    const { host } = await startHost(ECHO);
    // The text alone fills the 64 MiB, so the JSON around it takes the line over the limit.
    const text = 'x'.repeat(64 * 1024 * 1024);
    await expect(host.relay('session.create', { text })).rejects.toMatchObject({
      message: 'request line exceeds 64 MiB',
      errorCode: 'LIMIT_EXCEEDED',
      code: 1002,
    });
    // The refusal concerns one call only, and the child still answers. A call without params
    // arrives with an empty object.
    expect(await host.relay('next')).toEqual({ method: 'next', params: {} });
  });
});

describe('a lost host-core', () => {
  it('fails the calls with the cause that it wrote last', async () => {
    const diagnosed = new Error('the store is too new');
    const diagnoseFailure = vi.fn(() => diagnosed);
    // The child writes 5007 characters to stderr, then lets go of its input so that it ends by
    // itself with code 3.
    const { host, exit } = await startHost(
      `function receive() {
        process.stderr.write('x'.repeat(5000) + 'too new');
        process.exitCode = 3;
        process.stdin.destroy();
      }`,
      { diagnoseFailure },
    );
    // The caller gets the very error that diagnoseFailure returned, not a wrapper around it.
    await expect(host.handshake()).rejects.toBe(diagnosed);
    // Only the last 4000 characters are kept: 3993 times x and the 7 of "too new". The end matters
    // because the cause is written last.
    expect(diagnoseFailure).toHaveBeenCalledWith({
      lastStderr: `${'x'.repeat(3993)}too new`,
      message: 'host-core exited',
    });
    expect(await exit).toEqual({ code: 3, signal: null, intentional: false });
    expect(host.isAvailable()).toBe(false);
  });

  it('still gets its last answer through', async () => {
    // The child exits as soon as its megabyte is written, so its exit may be noticed while the
    // answer is still being read. The call must not fail before the output has been read to its
    // end.
    const { host } = await startHost(`
      function receive({ id }) {
        const answer = JSON.stringify({ id, result: 'x'.repeat(1e6) });
        process.stdout.write(answer + '\\n', () => process.exit());
      }`);
    expect(await host.relay('last')).toHaveLength(1e6);
  });

  it('is reported when it cannot be started', async () => {
    const { host, exit } = await startHost('', { binaryPath: '/no/such/host-core' });
    await expect(host.handshake()).rejects.toMatchObject({
      message: expect.stringMatching(/^host-core process error: .*ENOENT/),
      errorCode: 'HOST_UNAVAILABLE',
    });
    // No process ever ran, so there is neither a code nor a signal, but the exit is told all the
    // same.
    expect(await exit).toEqual({ code: null, signal: null, intentional: false });
    // Later calls fail with a general message, as the cause was told to the call that was open.
    await expect(host.handshake()).rejects.toThrow('host-core is unavailable');
    // Disposal must also settle when there is no process to wait for.
    await host.dispose();
  });

  // In both cases the child stays alive but is of no more use, so the host has to kill it. The
  // first closes its input, so the next write fails. The second writes 9 blocks of 16 MiB, which
  // is 144 MiB without a line break.
  it.each([
    {
      name: 'takes no more input',
      failure: /^host RPC write failed: /,
      script: `function receive({ params }) {
        if (params.last) return;
        stay();
        process.stdin.destroy().on('close', () => {
          closeSync(0);
          send({ method: 'deaf', params: process.pid });
        });
      }`,
    },
    {
      name: 'writes a line without end',
      failure: /^host stdout framing failed: NDJSON_FRAME_TOO_LARGE/,
      script: `function receive({ params }) {
        stay();
        if (!params.last) return send({ method: 'deaf', params: process.pid });
        const block = 'x'.repeat(2 ** 24);
        for (let index = 0; index < 9; index += 1) process.stdout.write(block);
      }`,
    },
  ])('is gone before its exit is told, when it $name', async ({ failure, script }) => {
    const { host, exit } = await startHost(script);
    // Each script sends one notification, with its process id, once it is ready to fail. The
    // second call must wait for it, or it could still reach a child that reads.
    const deaf = new Promise<number>((resolve) =>
      host.onNotification((_, pid) => resolve(Number(pid))),
    );
    // Caught at once, because this call fails while the test waits for others and would count as
    // an unhandled rejection.
    const first = host.relay('first').catch((error) => error);
    const pid = await deaf;
    // Asked at the moment the exit is told. A check at the end of the test would pass even if the
    // child had died later.
    const aliveAtExit = exit.then(() => isAlive(pid));
    await expect(host.relay('second', { last: true })).rejects.toMatchObject({
      message: expect.stringMatching(failure),
      errorCode: 'HOST_UNAVAILABLE',
    });
    expect(await first).toMatchObject({ message: expect.stringMatching(failure) });
    // The signal shows that the host ended the child, yet it counts as a crash because nobody
    // asked for a disposal.
    expect(await exit).toEqual({ code: null, signal: 'SIGKILL', intentional: false });
    expect(await aliveAtExit).toBe(false);
  });

  it('counts as crashed when it is killed for a restart', async () => {
    const { host, exit } = await startHost(ECHO);
    await host.handshake();
    host.killForRestart();
    // The call is refused as soon as the kill is asked for, without waiting for the exit.
    await expect(host.handshake()).rejects.toThrow('host RPC unavailable: app.handshake');
    expect(await exit).toEqual({ code: null, signal: 'SIGKILL', intentional: false });
  });
});

describe('disposal of host-core', () => {
  it('ends its input and waits until it has gone', async () => {
    // The child never answers, so the handshake is still open when the disposal starts.
    const { host, exit } = await startHost('function receive() {}');
    const call = host.handshake();
    const disposal = host.dispose();
    // A second disposal joins the first and returns the same promise.
    expect(host.dispose()).toBe(disposal);
    await expect(call).rejects.toThrow('host-core disposed');
    await disposal;
    // Code 0 without a signal means that the child left by itself when its input ended.
    expect(await exit).toEqual({ code: 0, signal: null, intentional: true });
  });

  it('kills one that will not go', async () => {
    const { host, exit } = await startHost(`stay(); ${ECHO}`);
    await host.handshake();
    // Faked only after the handshake, and only for these two functions, so that the child's real
    // events still arrive. The afterEach above puts the real timers back.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const disposal = host.dispose();
    // By three seconds the host must have given up waiting and killed the child.
    await vi.advanceTimersByTimeAsync(3000);
    await disposal;
    expect(await exit).toEqual({ code: null, signal: 'SIGKILL', intentional: true });
  });
});
