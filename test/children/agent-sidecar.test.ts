/*
 * Checks how the desktop side talks with the agent sidecar, a child process that exchanges
 * JSON-RPC messages over its standard streams. Each test writes the child as a short script, so
 * that it can crash, hang, keep silent or ask something back at will. Some tests add a host
 * process, scripted in the same way, and join the two with setHost, after which the sidecar's
 * requests and the host's notifications pass through the desktop.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { AgentSidecar, HostProcess, type SidecarExitInfo } from '#main/children';
import { scriptedChild } from '#test/scripted-child';

async function startSidecar(script: string) {
  const sidecar = new AgentSidecar({
    launch: { command: process.execPath, args: [await scriptedChild(script)] },
    onStderr: () => {},
  });
  // Ends the child also when the test fails halfway, so that no process is left over.
  onTestFinished(() => sidecar.dispose());
  const exited = vi.fn<(exit: SidecarExitInfo) => void>();
  // The promise settles once however often it is resolved, so the mock beside it is what counts
  // the exits.
  const exit = new Promise<SidecarExitInfo>((resolve) => {
    sidecar.onExit((info) => {
      exited(info);
      resolve(info);
    });
  });
  return { sidecar, exit, exited };
}

/** A sidecar that asks for `request` and answers its caller with what comes back. */
const asking = (request: string) => `
  let caller;
  function receive(message) {
    if (message.method) {
      caller = message.id;
      send({ id: 'mine', method: 'host.proxy', params: ${request} });
    } else send({ id: caller, result: message });
  }`;

describe('the agent sidecar', () => {
  it('dies in the middle of a reply: all that it said arrives, then its crash', async () => {
    // Three whole messages, fifty lines of errors, and then a message cut off in the middle. The
    // abort waits for the write to be done, so that the fragment does reach the desktop.
    const { sidecar, exit, exited } = await startSidecar(`
      function receive() {
        for (let ts = 0; ts < 3; ts += 1) send({ method: 'agent.event', params: { ts } });
        for (let line = 0; line < 50; line += 1) console.error('line ' + line + '\\n');
        process.stdout.write('{"jsonrpc":"2.0","method":"agent.ev', () => process.abort());
      }`);
    const events: unknown[] = [];
    sidecar.onNotification((method, params) => events.push([method, 'ts' in params && params.ts]));
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await expect(sidecar.call('sidecar.health')).rejects.toThrow('agent sidecar exited');
    // The call was rejected only after the events had been delivered, so they can be compared
    // without waiting. The fragment does not count as one.
    expect(events).toEqual([0, 1, 2].map((ts) => ['agent.event', ts]));
    // A process that ends by a signal has no exit code. Nobody asked it to end, hence not
    // intentional.
    expect(await exit).toMatchObject({ code: null, signal: 'SIGABRT', intentional: false });
    const { stderrTail } = await exit;
    expect(stderrTail).toHaveLength(40);
    expect(stderrTail).toContain('line 49');
    // A call after the exit fails with other words than one that was under way when it happened.
    await expect(sidecar.call('sidecar.health')).rejects.toThrow('agent sidecar is unavailable');
    expect(exited).toHaveBeenCalledOnce();
  });

  it('is gone after the application ends it, also when it hangs', async () => {
    const { sidecar } = await startSidecar(`function receive({ id }) {
      send({ id, result: process.pid });
    }`);
    const pid = Number(await sidecar.call('sidecar.health'));
    // A stopped process can neither read a message nor react to a polite signal. Only SIGKILL
    // still ends it, so the disposal must go that far.
    process.kill(pid, 'SIGSTOP');
    await sidecar.dispose();
    // Signal 0 is not delivered but only checks that the process exists; ESRCH means that there is
    // none.
    expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  });

  it('refuses a request that the sidecar could not read, and goes on', async () => {
    const { sidecar } = await startSidecar(
      'function receive({ id }) { send({ id, result: { ok: true } }); }',
    );
    // 128 Mi characters in one message. The call alone is refused, and the next one shows that the
    // sidecar is still running.
    const tooLong = { content: 'x'.repeat(128 * 1024 * 1024) };
    await expect(sidecar.call('agent.prompt', tooLong as never)).rejects.toMatchObject({
      errorCode: 'LIMIT_EXCEEDED',
    });
    expect(await sidecar.call('sidecar.health')).toEqual({ ok: true });
  });

  // The host answers the first and the third request, the resolver the second and the extension
  // bridge the last. An undefined result has to arrive as null, since JSON would drop the field
  // and the sidecar would get an answer without a result.
  it.each([
    {
      name: 'a result',
      request: `{ method: 'session.get', params: { id: 's' } }`,
      answer: { id: 'mine', result: { session: 's' } },
    },
    {
      name: 'nothing',
      request: `{ method: 'project.instructions.resolve' }`,
      answer: { id: 'mine', result: null },
    },
    {
      name: 'a failure',
      request: `{ method: 'session.fork' }`,
      answer: { id: 'mine', error: { code: 7, message: 'no', data: { errorCode: 'CONFLICT' } } },
    },
    {
      name: 'a result that cannot be written',
      request: `{ method: 'extensions.ui.request' }`,
      answer: { id: 'mine', error: { code: -32000, message: expect.stringContaining('BigInt') } },
    },
  ])('asks the desktop and gets $name', async ({ request, answer }) => {
    const host = new HostProcess({
      binaryPath: await scriptedChild(`function receive({ id, method, params }) {
        if (method === 'session.get') send({ id, result: { session: params.id } });
        else send({ id, error: { code: 7, message: 'no', data: { errorCode: 'CONFLICT' } } });
      }`),
      dataDir: '/data',
      onStderr: () => {},
    });
    onTestFinished(() => host.dispose());
    const { sidecar } = await startSidecar(asking(request));
    sidecar.setHost(host);
    sidecar.setProjectInstructionResolver(async () => undefined);
    // A BigInt cannot be written as JSON. The sidecar must then get an error, or it would wait for
    // its answer forever.
    sidecar.setTrustedExtensionBridge({ requestUi: () => 1n } as never);
    // The script hands back the entire message that it received, so the envelope with its id is
    // compared too.
    expect(await sidecar.call('sidecar.health')).toEqual({ jsonrpc: '2.0', ...answer });
  });

  it('hears what host-core tells', async () => {
    const host = new HostProcess({
      binaryPath: await scriptedChild(`function receive({ id }) {
        send({ method: 'permissions.request', params: {} });
        send({ method: 'plans.changed', params: { sessionId: 's' } });
        send({ id, result: { ok: true } });
      }`),
      dataDir: '/data',
      onStderr: () => {},
    });
    onTestFinished(() => host.dispose());
    const { sidecar } = await startSidecar(`
      let told;
      function receive(message) {
        if (message.id) send({ id: message.id, result: told });
        else told = message;
      }`);
    // Comes before the handshake, because the host sends its notifications just ahead of the
    // answer to it. Once the handshake is done they have been read, and the sidecar can be asked
    // what it was told.
    sidecar.setHost(host);
    await host.handshake();
    expect(await sidecar.call('sidecar.health')).toEqual({
      jsonrpc: '2.0',
      method: 'host.notification',
      params: { method: 'plans.changed', params: { sessionId: 's' } },
    });
  });

  it('goes without a word when it is disposed', async () => {
    const { sidecar, exited } = await startSidecar('stay(); function receive() {}');
    // The script never answers, so the call is still open when the disposal begins, and is
    // rejected by it.
    const call = sidecar.call('sidecar.health');
    const disposal = sidecar.dispose();
    await expect(call).rejects.toThrow('agent sidecar disposed');
    await disposal;
    // The exit listener is for ends that nobody asked for.
    expect(exited).not.toHaveBeenCalled();
  });
});
