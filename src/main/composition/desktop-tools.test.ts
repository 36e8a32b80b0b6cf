/*
 * Checks what a sidecar gets back once it has been equipped: folder instructions, subagent models,
 * extension requests and the desktop's tools. A fake host answers by method name, and each test
 * puts its own answers over the defaults. Questions go in through `sidecar.answer`, as the agent's
 * would, so the real resolvers and tools run behind them. Effects are read from the host's
 * recorded calls, the model event, the queue and what was sent to the page.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { BrowserHost } from '#main/browser';
import { HostProxy } from '#main/children';
import { type Contributions, createContributions } from '#main/contributions';
import { createMainEvents, createSessionProjects, tellPage } from '#main/core';
import type { AgentExtensionBridge } from '#main/plugins';
import { createProviderCatalogRuntime, createVendorOAuth } from '#main/providers';
import { createBuiltinSkills } from '#main/skills';
import type { ProviderRow } from '#shared/models';
import { GLOBAL_SCOPE } from '#shared/projects';
import { createFakeHost, type FakeHost, fakeBackends } from '#test/fake-host';
import { createSidecarEquipment } from './desktop-tools.ts';

/**
 * Only this model carries the flag for subagents; its neighbour in the provider's list lacks it,
 * which gives the refusal test its last case.
 */
const luna = { id: 'gpt-6-luna', availableForSubagents: true };
const service = {
  id: 'p',
  name: 'Service',
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: 'https://tessary.example/v1',
  authKind: 'api_key',
  models: [luna, { id: 'gpt-6-sol' }],
} as ProviderRow;

/**
 * Builds a fresh host, event hub and sidecar for each call, so no test sees another's state.
 * `answers` is spread last and therefore replaces a default of the same name.
 */
function setUp(
  answers: FakeHost['answers'] = {},
  {
    contributions = createContributions(),
    browserHost = { previewWorkspaceFile: () => ({ ok: true }) },
  }: {
    contributions?: Contributions;
    browserHost?: Pick<BrowserHost, 'previewWorkspaceFile'>;
  } = {},
) {
  const host = createFakeHost({
    'providers.list': { providers: [service] },
    'providers.getSecret': { value: 'key' },
    ...answers,
  });
  const sendToRenderer = vi.fn();
  const events = createMainEvents();
  // Joins the events to the page as in the application, so whatever they send there would show up
  // in `sendToRenderer` as well.
  tellPage(events, sendToRenderer);
  const heardModel = vi.fn();
  events.models.event(heardModel);
  const queue = { push: vi.fn(async () => ({ id: 'q' })), prioritize: vi.fn() };
  const sidecar = new HostProxy(() => {});
  // The user allows every call.
  const listening = () => () => {};
  const relay = async () => ({ ok: true });
  sidecar.setHost({ relay, onNotification: listening, onExit: listening });
  // Session "s" is the one that every tool call below names, and the instruction test resolves its
  // relative path in this folder.
  sidecar.setProjectInstructionRoot('s', '/work');
  createSidecarEquipment({
    backends: fakeBackends(() => host),
    // Only the queue is reached through this bridge, so the cast spares the test a whole one.
    getAgentHostBridge: () => ({ queue }) as never,
    logger: { app() {} },
    dataDir: '/data',
    network: { withHttpProxy: (run) => run({}) },
    mediaScript: '/data/media.py',
    events,
    sendToRenderer,
    instructions: {
      loadInstructionChain: async (_, path) => ({
        entries: [{ source: '', content: `for ${path}` }],
      }),
    },
    providers: createProviderCatalogRuntime(
      fakeBackends(() => host),
      {
        ensureLoaded: async () => true,
        find: () => undefined,
      },
    ),
    vendorOAuth: createVendorOAuth(),
    extensions: {
      activeUserSkills: async () => [
        {
          id: 'mine',
          name: 'Mine',
          path: '/skills/mine/SKILL.md',
          enabled: true,
          scope: GLOBAL_SCOPE,
        },
      ],
      // Yields undefined for an id that the user has no skill for, which lets the lookup go on to
      // contributed skills such as "a/s".
      loadUserSkillBody: async (id) =>
        id === 'mine'
          ? { id, name: 'Mine', body: 'Do it.', location: '/skills/mine/SKILL.md' }
          : undefined,
    },
    builtinSkills: createBuiltinSkills('/nowhere'),
    agentExtensions: {} as AgentExtensionBridge,
    contributions,
    loadNewPlugin: async () => {},
    sessionProjects: createSessionProjects(fakeBackends(() => host)),
    pluginActiveInProject: () => true,
    browserHost,
  })(sidecar);
  // Takes the same way as a call from the agent, including the relay that stands for the user's
  // permission.
  const tool = (toolName: string, args: object) =>
    sidecar.answer('tools.execute', { sessionId: 's', toolCallId: 't', toolName, args });
  return { sidecar, host, tool, sendToRenderer, heardModel, queue };
}

it('adds what the group of a project says to the instructions of a folder', async () => {
  const context = { roots: [{ path: '/work' }, { path: '/b' }] };
  const { sidecar, host } = setUp({ 'project.group.context': { context } });
  const ask = async () => {
    const params = { sessionId: 's', path: 'src/a.ts' };
    const chain = await sidecar.answer('project.instructions.resolve', params);
    return (chain as { entries: { content: string }[] }).entries.map(({ content }) => content);
  };
  // The folder's own instructions come first and the text about the group's roots is added after
  // them.
  expect(await ask()).toEqual(['for src/a.ts', expect.stringMatching(/^Primary root: \/work\n/)]);
  // With the host's answer gone, the question must still succeed and give the folder's
  // instructions alone.
  delete host.answers['project.group.context'];
  expect(await ask()).toEqual(['for src/a.ts']);
});

// Each key fails at a later stage than the one before: its form, the empty model id, the provider,
// and last the model's flag for subagents.
it.each([
  ['/x', 'invalid model key'],
  ['tessary/', 'empty model id'],
  ['acme/x', 'no provider matches "acme"'],
  ['tessary/gpt-6-sol', 'model "gpt-6-sol" on provider "Service" is not enabled for delegation'],
])('refuses the model %s for a subagent: %s', async (key, message) => {
  const answer = setUp().sidecar.answer('provider.resolveSubagentModel', { key });
  await expect(answer).rejects.toThrow(message);
});

it('finds the model that was chosen for a subagent', async () => {
  const { sidecar, host } = setUp();
  // The key matches the vendor key "tessary" and the model "gpt-6-luna" regardless of case, yet
  // the model id comes back as it was written in the key.
  const ask = () => sidecar.answer('provider.resolveSubagentModel', { key: 'Tessary/GPT-6-luna' });
  expect(await ask()).toMatchObject({ id: 'p', modelId: 'GPT-6-luna', apiKey: 'key' });
  // The answer is changed on the same host, so this also shows that the key is fetched anew for
  // each question and not remembered.
  host.answers['providers.getSecret'] = { value: null };
  await expect(ask()).rejects.toThrow('provider "Service" has no API key');
});

it('carries out what extensions want of their session', async () => {
  const session = { providerId: 'p', modelId: 'm', thinkingLevel: 'low' };
  const { sidecar, host, heardModel, queue } = setUp({
    'session.configure': { session } as never,
  });
  // The padded session id and the unknown level are there to be cleaned up: " s " must arrive as
  // "s", and "odd" must not arrive at all.
  const request = { sessionId: ' s ', providerId: 'p', modelId: 'm', thinkingLevel: 'odd' };
  expect(await sidecar.answer('extensions.model.configure', request)).toEqual({
    ok: true,
    session,
  });
  // No mode was asked for, so the host is told "agent"; the level is missing because "odd" is not
  // one.
  expect(host.calls).toEqual([
    ['session.configure', { id: 's', mode: 'agent', providerId: 'p', modelId: 'm' }],
  ]);
  // The level "low" comes from the session that the host returned, not from the request.
  expect(heardModel.mock.calls).toEqual([
    [{ sessionId: 's', modelKey: 'p/m', thinkingLevel: 'low' }],
  ]);
  await sidecar.answer('session.queuePush', { sessionId: 's', content: 5 });
  expect(queue.push).toHaveBeenCalledWith({ sessionId: 's', content: '5' });
  // The mocked queue returns nothing here, so the "ok" is the bridge's own.
  expect(await sidecar.answer('session.queuePrioritize', { id: 'q' })).toEqual({ ok: true });
});

it('opens a page of the project, and nothing else, in the browser', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'preview-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const projectPath = join(folder, 'work');
  await mkdir(projectPath);
  await writeFile(join(projectPath, 'index.html'), '');
  await writeFile(join(folder, 'secret.html'), '');
  // The link lies inside the project but leads out of it, so a check of the path's text alone
  // would let it pass.
  await symlink(join(folder, 'secret.html'), join(projectPath, 'link.html'));
  const session = { 'session.get': { session: { projectPath } } as never };
  const { tool, sendToRenderer } = setUp(session);
  // In turn: no path, a file that does not exist, a way up out of the project, a link that leads
  // out, and a name without its ending.
  for (const path of ['', 'missing.html', '../secret.html', 'link.html', 'index']) {
    expect(await tool('BrowserPreview', { path })).toMatchObject({ ok: false, isError: true });
  }
  // Must stand before the successful call, since the mock gathers calls from the whole test.
  expect(sendToRenderer).not.toHaveBeenCalled();
  expect(await tool('BrowserPreview', { path: ' ./index.html ' })).toMatchObject({ ok: true });
  // Surrounding spaces are cut off, while the leading "./" reaches the page unchanged.
  expect(sendToRenderer.mock.calls).toEqual([
    ['browserPreview', { sessionId: 's', path: './index.html' }],
  ]);

  // When the browser itself declines, its own words become the tool's answer.
  const without = setUp(session, {
    browserHost: { previewWorkspaceFile: () => ({ ok: false, content: 'It is switched off.' }) },
  });
  expect(await without.tool('BrowserPreview', { path: 'index.html' })).toMatchObject({
    ok: false,
    content: 'It is switched off.',
  });
  // Without an answer to "session.get" no project is found for the session, and the tool says so.
  expect(await setUp().tool('BrowserPreview', { path: 'index.html' })).toMatchObject({
    content: 'BrowserPreview: no workspace is open.',
  });
});

it('hands out the document of a skill, or names those that there are', async () => {
  const contributions = createContributions();
  const fields = { id: 'a/s', pluginId: 'a', name: 'S', description: '' };
  const load = async () => ({ ...fields, body: 'Well.', location: '/a/s.md' });
  contributions.add('skills', {}, { ...fields, load });
  const { tool } = setUp({}, { contributions });
  expect(await tool('Skill', { id: 'a/s' })).toMatchObject({
    content: expect.stringMatching(/Well\.$/),
  });
  // The folder named for references is the one that holds the skill's document.
  expect(await tool('Skill', { id: 'mine' })).toEqual({
    ok: true,
    content:
      '# Skill: Mine (mine)\nLocation: /skills/mine/SKILL.md\nReferences are relative to /skills/mine.\n\nDo it.',
  });
  // The user's own skill is listed before the contributed one; the built-in skills, read from a
  // folder that does not exist, add no name.
  expect(await tool('Skill', { id: 'a/lost' })).toMatchObject({
    ok: false,
    content: expect.stringMatching(/^Skill: .* Available skills: mine, a\/s\.$/),
  });
});
