/*
 * Drives a `HostProxy` through its `answer` method, as a sidecar's requests would, against a fake
 * host-core whose calls are recorded. The first group covers which requests are passed on, refused
 * or given to a resolver; the second covers tools that run in this process: plan mode, approval by
 * host-core, abort and timeout. The last test covers what flows the other way, from host-core to
 * the sidecar. The fake host can send notifications and end on demand, so a test decides at which
 * moment of a call something happens.
 */
import { describe, expect, it, vi } from 'vitest';
import { CodedError } from '#shared/errors';
import type { JsonRecord } from '#shared/values';
import { HostProxy } from './host-proxy.ts';
import type { LocalToolInput } from './local-tools.ts';

/** A host-core that answers every call with `ok`, and can tell and end. */
function fakeHost(ok = true) {
  const handlers = { notification: new Set<(...args: never[]) => void>(), exit: new Set() };
  // Returns the function that unsubscribes, as the proxy needs it to let go of a host it leaves.
  const subscribe = (set: Set<unknown>) => (handler: unknown) => {
    set.add(handler);
    return () => set.delete(handler);
  };
  return {
    relay: vi.fn(async (_method: string, _params?: unknown): Promise<unknown> => ({ ok })),
    onNotification: subscribe(handlers.notification) as never,
    onExit: subscribe(handlers.exit) as never,
    tell(method: string, params: unknown) {
      for (const handler of handlers.notification) handler(...([method, params] as never[]));
    },
    exit() {
      for (const handler of handlers.exit) (handler as () => void)();
    },
    // Counts both kinds together: a proxy that listens to a host once adds two, one for
    // notifications and one for the exit.
    subscribers: () => handlers.notification.size + handlers.exit.size,
  };
}

/**
 * The default is evaluated at each call, so tests do not share a host or its recorded calls.
 */
function setUp({ host = fakeHost() } = {}) {
  const forward = vi.fn();
  const proxy = new HostProxy(forward);
  proxy.setHost(host);
  return { proxy, host, forward };
}

/**
 * Session `s` and call `t` are the same throughout, so two of these at once collide, and an abort
 * can name them without asking.
 */
const execute = (toolName: string, params: JsonRecord = {}) => ({
  toolName,
  sessionId: 's',
  toolCallId: 't',
  args: {},
  ...params,
});

/** A tool that runs until it is aborted. */
const untilAborted = ({ signal }: LocalToolInput) =>
  new Promise<never>((_, reject) => {
    // Nothing else settles the promise, so a test that ends proves that the abort has reached the
    // tool's signal.
    signal.addEventListener('abort', () => reject(new Error('stopped')));
  });

describe('requests of the sidecar', () => {
  it('reach host-core as they are, and only those on the list', async () => {
    const { proxy, host } = setUp();
    expect(await proxy.answer('session.get', { id: 's' })).toEqual({ ok: true });
    expect(host.relay).toHaveBeenCalledExactlyOnceWith('session.get', { id: 's' });
    // `toString` is a name that plain objects inherit: a list looked up as an object's keys
    // without care would let it through.
    for (const method of ['providers.getSecret', 'settings.set', 'toString']) {
      await expect(proxy.answer(method, {})).rejects.toMatchObject({
        code: -32601,
        message: `host method not allowed from sidecar: ${method}`,
      });
    }
    expect(host.relay).toHaveBeenCalledOnce();
  });

  it.each([
    ['project.instructions.resolve', 'project instruction resolver unavailable'],
    ['provider.resolveAuth', 'vendor account auth resolver unavailable'],
    ['provider.resolveSubagentModel', 'subagent model resolver unavailable'],
    ['extensions.ui.request', 'trusted extension bridge unavailable'],
    ['session.queuePush', 'trusted extension bridge unavailable'],
    ['session.get', 'host unavailable'],
  ])('%s fails while nobody can answer it', async (method, message) => {
    // This proxy has neither a host nor a resolver, so each method has to fail with its own
    // message instead of waiting.
    await expect(new HostProxy(() => {}).answer(method, {})).rejects.toThrow(message);
  });

  it('read the instructions of the bound project only', async () => {
    const { proxy } = setUp();
    const resolve = vi.fn(async () => undefined);
    proxy.setProjectInstructionResolver(resolve);
    // Both values are trimmed: the root is found under `s` and handed on as `/project`.
    proxy.setProjectInstructionRoot(' s ', ' /project ');
    // The `projectPath` that the sidecar names must never win: the bound root replaces it, and
    // after the blank root below the resolver gets `undefined`, not `/elsewhere`.
    const request = { sessionId: 's', path: 'src', projectPath: '/elsewhere' };
    await proxy.answer('project.instructions.resolve', request);
    proxy.setProjectInstructionRoot('s', ' ');
    await proxy.answer('project.instructions.resolve', request);
    expect(resolve.mock.calls).toEqual([
      [{ sessionId: 's', path: 'src', projectPath: '/project' }],
      [{ sessionId: 's', path: 'src', projectPath: undefined }],
    ]);
  });

  it('get credentials of bound accounts only', async () => {
    const { proxy } = setUp();
    proxy.setVendorAuthResolver(async ({ providerId }) => `key of ${providerId}`);
    const ask = (providerId: string) =>
      proxy.answer('provider.resolveAuth', { sessionId: 's', providerId });
    const refused = { errorCode: 'PROVIDER_NOT_BOUND', code: -32000 };

    await expect(ask('one')).rejects.toMatchObject(refused);
    // Only the first entry binds an account, as `one`. The blank and the missing id bind nothing,
    // which is why asking for an empty id is still refused below.
    proxy.setVendorAuthBindings('s', [{ providerId: ' one ' }, { providerId: '' }, {}]);
    expect(await ask(' one')).toBe('key of one');
    await expect(ask('')).rejects.toMatchObject(refused);
    // A new list replaces the former one, so an empty list takes all of the session's accounts
    // away.
    proxy.setVendorAuthBindings('s', []);
    await expect(ask('one')).rejects.toMatchObject(refused);
  });

  it('name a subagent model by provider and model', async () => {
    const { proxy } = setUp();
    proxy.setSubagentModelResolver(async (key) => ({ key }) as never);
    expect(await proxy.answer('provider.resolveSubagentModel', { key: ' a/b ' })).toEqual({
      key: 'a/b',
    });
    await expect(
      proxy.answer('provider.resolveSubagentModel', { key: 'ab' }),
    ).rejects.toMatchObject({
      code: -32602,
      message: "invalid model key; expected 'provider/model'",
    });
  });
});

describe('tools that the main process runs', () => {
  const names = ['BrowserPreview', 'Skill', 'PluginPack', 'PlatformMedia', 'GenerateImages'];

  it.each([
    ['BrowserPreview', { ok: true, content: 'done' }],
    [
      'PlatformMedia',
      {
        ok: false,
        isError: true,
        errorCode: 'TOOL_DISABLED_IN_PLAN',
        content: 'PlatformMedia is unavailable in Plan mode.',
      },
    ],
    ['Skill', 'Skill is unavailable in Plan mode'],
    ['PluginPack', 'PluginPack is unavailable in Plan mode'],
    ['plugin_x_y', 'plugin_x_y is unavailable in Plan mode'],
  ])('in plan mode, %s answers %j', async (toolName, expected) => {
    const { proxy } = setUp();
    // `plugin_x_y` gets no handler here: plan mode refuses it all the same.
    for (const name of names) proxy.setLocalTool(name, () => ({ ok: true, content: 'done' }));
    const answer = proxy.answer('tools.execute', execute(toolName, { mode: 'plan' }));
    // An object stands for a result that is returned, a string for the message of a rejection:
    // `PlatformMedia` is refused by the former, the other refused tools by the latter.
    if (typeof expected === 'object') expect(await answer).toEqual(expected);
    else {
      await expect(answer).rejects.toMatchObject({
        code: -32000,
        message: expected,
        errorCode: 'TOOL_DISABLED_IN_PLAN',
      });
    }
  });

  it('make media only after host-core has approved a sound request', async () => {
    const args = { items: [{ prompt: 'a fox' }] };
    const run = async (ok: boolean, params: JsonRecord) => {
      const { proxy, host } = setUp({ host: fakeHost(ok) });
      const handler = vi.fn(() => ({ ok: true, content: 'made' }));
      proxy.setLocalTool('GenerateImages', handler);
      // A rejection is turned into its error code, so that one comparison fits results and
      // failures alike.
      const answer = await proxy
        .answer('tools.execute', execute('GenerateImages', params))
        .catch((error) => error.errorCode);
      return { answer, asked: host.relay.mock.calls.length, ran: handler.mock.calls.length };
    };
    expect(await run(true, { args })).toEqual({
      answer: { ok: true, content: 'made' },
      asked: 1,
      ran: 1,
    });
    // Host-core's refusal becomes the answer as it is, and the handler does not run.
    expect(await run(false, { args })).toEqual({ answer: { ok: false }, asked: 1, ran: 0 });
    // Empty arguments are turned down before host-core is asked, so the user is not bothered with
    // a request that cannot succeed.
    expect(await run(true, {})).toEqual({ answer: 'INVALID_ARGUMENT', asked: 0, ran: 0 });
  });

  it('were not run when host-core is lost while it asks the user, and may have been later', async () => {
    const lost = new CodedError('HOST_UNAVAILABLE', 'host exited');
    const call = execute('Bash');
    const run = async (...told: string[]) => {
      const { proxy, host } = setUp();
      host.relay.mockImplementationOnce(async () => {
        // The notifications arrive while the relayed call is still pending, then the host is lost
        // in that same call.
        for (const method of told) host.tell(method, call);
        throw lost;
      });
      return proxy.answer('tools.execute', call).catch((error) => error);
    };
    // The question was still open, so the tool cannot have started, and the message may say so.
    expect(await run('permissions.request')).toMatchObject({
      errorCode: 'PERMISSION_TIMEOUT',
      message: expect.stringContaining('Bash was not run'),
    });
    // Once the user has answered, the tool may have run. The proxy then has to pass on the very
    // same error and claim nothing about it.
    expect(await run('permissions.request', 'permissions.answered')).toBe(lost);
  });

  it('do not start once they were aborted while host-core asked', async () => {
    const { proxy, host } = setUp();
    const handler = vi.fn(() => ({ ok: true, content: '' }));
    proxy.setLocalTool('PlatformMedia', handler);
    // Replaces one call only, the approval. A relay made by the abort inside it gets the ordinary
    // answer instead of entering this function again.
    host.relay.mockImplementationOnce(async () => {
      await proxy.answer('tools.abort', { sessionId: 's', toolCallId: 't' });
      return { ok: true };
    });
    await expect(proxy.answer('tools.execute', execute('PlatformMedia'))).rejects.toMatchObject({
      errorCode: 'TOOL_ABORTED',
    });
    expect(handler).not.toHaveBeenCalled();
  });

  it.each([
    {
      by: 'its own abort, which host-core hears too',
      async stop({ proxy, host }: ReturnType<typeof setUp>) {
        const params = { sessionId: 's', toolCallId: 't' };
        await proxy.answer('tools.abort', params);
        expect(host.relay).toHaveBeenCalledWith('tools.abort', params);
      },
    },
    {
      by: 'the abort of its whole session',
      // Without a `toolCallId`, the abort applies to the session's running calls.
      stop: ({ proxy }: ReturnType<typeof setUp>) =>
        proxy.answer('tools.abort', { sessionId: 's' }),
    },
    { by: 'the end of host-core', stop: ({ host }: ReturnType<typeof setUp>) => host.exit() },
    {
      by: 'another host-core',
      stop: ({ proxy }: ReturnType<typeof setUp>) => proxy.setHost(fakeHost()),
    },
  ])('are stopped by $by', async ({ stop }) => {
    const world = setUp();
    world.proxy.setLocalTool('Skill', untilAborted);
    const call = world.proxy.answer('tools.execute', execute('Skill'));
    // Has the same session and call id as the one above. It is refused, and must leave the first
    // running, which the stop below then ends.
    const other = world.proxy.answer('tools.execute', execute('Skill'));
    await expect(other).rejects.toThrow('duplicate local tool call');
    // Attached before the stop, so the rejection has a handler when it comes; awaited only
    // afterwards.
    const stopped = expect(call).rejects.toThrow('stopped');
    await stop(world);
    await stopped;
  });

  it('are given up after their time', async () => {
    // Has to precede the call, so that the proxy's time limit runs on the fake clock.
    vi.useFakeTimers();
    const { proxy } = setUp();
    let signal: AbortSignal | undefined;
    proxy.setLocalTool('Skill', (input) => {
      signal = input.signal;
      // Never settles and ignores its signal, so only the proxy's own time limit can end the call.
      return new Promise(() => {});
    });
    const call = expect(proxy.answer('tools.execute', execute('Skill'))).rejects.toThrow(
      'host-local tool timeout',
    );
    await vi.advanceTimersByTimeAsync(130_000);
    await call;
    // Giving up also aborts the signal, so that a tool which heeds it stops working.
    expect(signal?.aborted).toBe(true);
    vi.useRealTimers();
  });
});

it('forwards what host-core tells, but not its questions to the user', () => {
  const { proxy, host, forward } = setUp();
  host.tell('permissions.request', {});
  host.tell('plans.changed', { sessionId: 's' });
  expect(forward.mock.calls).toEqual([['plans.changed', { sessionId: 's' }]]);

  const next = fakeHost();
  proxy.setHost(next);
  // Setting the same host again must not subscribe twice: the old host ends with no subscribers,
  // the new one with two rather than four.
  proxy.setHost(next);
  expect([host.subscribers(), next.subscribers()]).toEqual([0, 2]);
});
