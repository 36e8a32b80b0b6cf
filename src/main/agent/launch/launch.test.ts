/*
 * Exercises the launch as a whole: a fake host gives the answers, `setUp` builds the runtime
 * around it, and the tests look at the parameters meant for the sidecar, at the calls the host
 * received and at the log. The provider catalog, contributions and session projects are the real
 * ones, so changes to those can show up here too. Each test replaces only the host answers it is
 * about. The tables cover refusals, the choice of a model and project instructions; the single
 * tests cover what is gathered around them.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type Contributions, createContributions } from '#main/contributions';
import { createSessionProjects } from '#main/core';
import type { UserMcpTool } from '#main/mcp';
import { createProviderCatalogRuntime, ModelsDevCatalog } from '#main/providers';
import { createBuiltinSkills } from '#main/skills';
import type { SessionRecord } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { ProviderRow } from '#shared/models';
import { GLOBAL_SCOPE } from '#shared/projects';
import type { AppSettings } from '#shared/settings';
import { createFakeHost, type FakeHost, fakeBackends } from '#test/fake-host';
import type { LaunchOverrides } from '../ports.ts';
import { createSessionLaunchRuntime } from './launch.ts';

/**
 * Two models on purpose: one with a default thinking level and one without, so that a test can
 * tell where the level came from.
 */
const provider = (id: string, fields: Partial<ProviderRow> = {}): ProviderRow => ({
  id,
  name: id,
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: 'https://tessary.example/v1',
  authKind: 'api_key',
  apiStyle: 'chat_completions',
  models: [{ id: 'gpt-6-luna', defaultThinkingLevel: 'medium' }, { id: 'tessary-mini' }],
  hasSecret: true,
  hasOauth: false,
  updatedAt: '',
  ...fields,
});

const bash = {
  id: 'bash',
  dialect: 'posix',
  label: 'Bash',
  available: true,
  isDefault: true,
} as const;
const shells = { configuredId: null, effective: bash, fallback: false, choices: [bash] };

/**
 * Enough answers for a launch to succeed. Each key names the provider it belongs to, which shows
 * later whose key was used, and the memory has spaces around it to show that they are trimmed.
 */
const usual = (): FakeHost['answers'] => ({
  'commandShells.list': shells,
  'providers.list': { providers: [provider('p')] },
  'providers.getSecret': ({ id }) => ({ value: `key of ${id}` }),
  'project.group.context': {},
  'project.memory.get': { memory: { content: ' remembered ' } },
  'skills.active': { skills: [] },
  'mcp.active': { servers: [] },
  'agents.active': { subagents: [] },
  'agents.disabledBuiltins': { disabled: [] },
});

/**
 * Answers are merged by method name: one that is given replaces the usual answer entirely, not
 * field by field.
 */
function setUp(
  answers: FakeHost['answers'] = {},
  {
    contributions = createContributions(),
    mcpTools = [],
  }: { contributions?: Contributions; mcpTools?: UserMcpTool[] } = {},
) {
  const host = createFakeHost({ ...usual(), ...answers });
  // The catalog that lies in the repository's `resources` folder, four levels up. Changes to its
  // models can therefore change what these tests expect.
  const catalogPath = fileURLToPath(
    new URL('../../../../resources/models/catalog.json', import.meta.url),
  );
  // The fetcher is a stub, so nothing is loaded over the network.
  const modelsDevCatalog = new ModelsDevCatalog({ catalogPath, fetchPublic: vi.fn() });
  const logger = { app: vi.fn() };
  const sessionProjects = createSessionProjects({ getHost: () => null });
  // The session starts out with another folder, so that the tests can see a launch replace or
  // clear it.
  sessionProjects.note('s', '/before');
  const toolsForProject = vi.fn(async () => mcpTools);
  const instructions = {
    loadInstructionChain: async () => ({ entries: [{ source: 'AGENTS.md', content: 'a' }] }),
    loadCustomSystemPrompt: async () => undefined,
  };
  const runtime = createSessionLaunchRuntime({
    backends: fakeBackends(() => host),
    logger,
    dataDir: '/data',
    modelsDevCatalog,
    providers: createProviderCatalogRuntime(
      fakeBackends(() => host),
      modelsDevCatalog,
    ),
    instructions,
    userMcp: { setRecords: () => {}, toolsForProject },
    contributions,
    builtinSkills: createBuiltinSkills('/nowhere'),
    desktopTools: ['Skill'],
    sessionProjects,
    // Stands for a plugin that is switched off in the project: contributions by `elsewhere` must
    // not reach the agent.
    pluginActiveInProject: (id) => id !== 'elsewhere',
    untilPluginsStarted: async () => {},
    // Differs from every project path used below, so it would be noticed if the window's folder
    // were used instead of the session's.
    currentWorkspacePath: () => '/window',
  });
  const launch = (
    session: Partial<SessionRecord> = {},
    settings: AppSettings = {},
    overrides?: LaunchOverrides,
  ) => runtime.resolveAgentRuntimeLaunch('s', session, settings, overrides);
  return { host, logger, sessionProjects, toolsForProject, runtime, launch };
}

const foreign = provider('x', { vendorKey: 'openai' });
/**
 * Written in other capitals than the provider's `gpt-6-luna`, so the refusal also shows that the
 * comparison ignores case.
 */
const image = { providerId: 'p', modelId: 'GPT-6-luna' };

// Each row gives a name, the host's answers, the session, the settings and the expected failure.
// The foreign provider appears twice: asked for by its id it is refused by name, but when it is
// merely the only one there it is filtered out, and the launch finds no provider at all.
it.each<[string, FakeHost['answers'], Partial<SessionRecord>, AppSettings, object]>([
  [
    'a broken list of shells',
    { 'commandShells.list': { ...shells, choices: [{}] } as never },
    {},
    {},
    { errorCode: 'COMMAND_SHELL_INVALID' },
  ],
  [
    'no shell',
    { 'commandShells.list': { ...shells, effective: null } },
    {},
    {},
    { errorCode: 'SHELL_NOT_FOUND' },
  ],
  [
    "another vendor's provider",
    { 'providers.list': { providers: [provider('p'), foreign] } },
    { providerId: 'x' },
    {},
    { errorCode: 'PLATFORM_PROVIDER_REQUIRED' },
  ],
  [
    "a plugin's agent",
    {},
    { providerId: 'extension-agent:a' },
    {},
    { errorCode: 'PLATFORM_PROVIDER_REQUIRED' },
  ],
  [
    'no usable provider',
    { 'providers.list': { providers: [foreign] } },
    {},
    {},
    { errorCode: 'MODEL_NOT_CONFIGURED', message: 'No provider configured' },
  ],
  [
    'no key',
    { 'providers.getSecret': { value: '' } },
    {},
    {},
    { errorCode: 'PROVIDER_SECRET_MISSING' },
  ],
  [
    'no model to talk to',
    { 'providers.list': { providers: [provider('p', { models: [{ id: 'whisper' }] })] } },
    {},
    {},
    { errorCode: 'MODEL_NOT_CONFIGURED', message: 'No model selected for provider' },
  ],
  [
    'a model for pictures',
    {},
    {},
    { imageGenerationModels: [image] },
    { errorCode: 'MODEL_NOT_CONFIGURED', message: expect.stringContaining('image model') },
  ],
  [
    'a failing store',
    {
      'providers.list': () => {
        // A failure of the host itself has to come through with its own code, not be turned into a
        // missing provider.
        throw new CodedError('HOST_OVERLOADED', 'busy');
      },
    },
    {},
    {},
    { errorCode: 'HOST_OVERLOADED' },
  ],
])('says why no turn can run: %s', async (_, answers, session, settings, failure) => {
  await expect(setUp(answers).launch(session, settings)).rejects.toMatchObject(failure);
});

// Each row gives the session, the settings, the overrides and the expected provider, model and
// level. Overrides go before the session, and the session before the defaults. Levels are fitted
// to the model: for `gpt-6-luna`, `off` becomes `low` and `ultra` becomes `max`, while `omit`
// stays as it is.
it.each<[Partial<SessionRecord>, AppSettings, LaunchOverrides | undefined, string]>([
  [{}, {}, undefined, 'a/gpt-6-luna medium'],
  [{}, { defaultProviderId: 'b', defaultModelId: 'tessary-mini' }, undefined, 'b/tessary-mini off'],
  [
    { providerId: 'b', modelId: 'gpt-6-luna', thinkingLevel: 'off' },
    { defaultProviderId: 'a' },
    undefined,
    'b/gpt-6-luna low',
  ],
  [
    { providerId: 'b', modelId: 'gpt-6-luna', thinkingLevel: 'omit' },
    {},
    undefined,
    'b/gpt-6-luna omit',
  ],
  // A session's choices for a provider that is gone count for no other.
  [
    { providerId: 'gone', modelId: 'tessary-mini', thinkingLevel: 'max' },
    {},
    undefined,
    'a/gpt-6-luna medium',
  ],
  [
    { providerId: 'a', modelId: 'tessary-mini', thinkingLevel: 'max' },
    {},
    { providerId: 'b', thinkingLevel: 'ultra' },
    'b/gpt-6-luna max',
  ],
  [{ providerId: 'a' }, {}, { modelId: 'tessary-mini' }, 'a/tessary-mini off'],
])('picks the model for %j with %j and %j', async (session, settings, overrides, expected) => {
  const providers = [provider('a'), provider('b')];
  const { launch } = setUp({ 'providers.list': { providers } });
  const { providerId, modelId, sidecarParams } = await launch(session, settings, overrides);
  expect(`${providerId}/${modelId} ${sidecarParams.thinkingLevel}`).toBe(expected);
  // Provider and key must belong together; a key fetched for the wrong row would still look like a
  // valid string.
  expect(sidecarParams.provider).toMatchObject({ id: providerId, apiKey: `key of ${providerId}` });
});

it('brings along what is active in the project', async () => {
  // Has no description, for which an empty string is expected below.
  const skill = {
    id: 'mine',
    name: 'Mine',
    enabled: true,
    scope: GLOBAL_SCOPE,
    path: '/skills/mine.md',
  };
  const tool = { pluginId: 'a', description: 'd', execute: vi.fn() };
  const contributions = createContributions();
  const plugin = {};
  contributions.add('tools', plugin, {
    ...tool,
    fullName: 'plugin_a',
    risk: 'high',
    planSafeActions: [],
  });
  // The same tool from the inactive plugin. The expected list has exactly two entries, so this one
  // showing up would fail the test.
  contributions.add('tools', plugin, { ...tool, fullName: 'plugin_b', pluginId: 'elsewhere' });
  const skillOfPlugin = { id: 'a/s', pluginId: 'a', name: 'S', description: 's', load: vi.fn() };
  contributions.add('skills', plugin, skillOfPlugin);
  const extension = { id: 'e', pluginId: 'a', pluginName: 'A', entry: 'e.ts', root: '/a' };
  contributions.add('agentExtensions', plugin, extension);
  // Programs break down on the way to the model over one that goes on like this.
  const schema = JSON.parse(`${'{"items":'.repeat(3000)}1${'}'.repeat(3000)}`);
  // The server's tool carries the schema nested 3000 levels deep. It should still be offered, but
  // with parameters of type `object`, a type that the schema itself does not have.
  const { launch, toolsForProject, sessionProjects, host } = setUp(
    { 'skills.active': { skills: [skill] } },
    {
      mcpTools: [{ fullName: 'mcp_x', serverId: 'x', toolName: 'x', description: 'm', schema }],
      contributions,
    },
  );
  // The spaces around the path are deliberate: everything below expects plain `/work`, including
  // the calls to the host.
  const { sidecarParams } = await launch(
    { projectPath: ' /work ', mode: 'plan' },
    {},
    { turnId: 't' },
  );
  expect(sidecarParams).toMatchObject({
    sessionId: 's',
    mode: 'plan',
    turnId: 't',
    commandShell: bash,
    scratchDir: join('/data', 'scratch', 's'),
    projectPath: '/work',
    projectMemory: 'remembered',
    pluginTools: [
      { name: 'plugin_a', risk: 'high', parameters: { type: 'object', properties: {} } },
      { name: 'mcp_x', description: 'm', parameters: { type: 'object', properties: {} } },
    ],
    pluginSkills: [{ id: 'a/s' }, { id: 'mine', description: '' }],
    trustedExtensions: [{ id: 'e', label: 'A', source: 'plugin' }],
  });
  // The plugin gave an empty list of actions; it should be left out altogether.
  expect(sidecarParams.pluginTools[0]).not.toHaveProperty('planSafeActions');
  expect(sidecarParams.subagents.map(({ name }) => name)).toContain('explorer');
  expect(toolsForProject).toHaveBeenCalledWith('/work');
  // The launch has replaced `/before`, the folder noted in `setUp`.
  expect(await sessionProjects.of('s')).toBe('/work');
  expect(host.calls).toContainEqual(['mcp.active', { projectPath: '/work' }]);
});

// Even the shortest description here is 2,100 characters long (`many-0 ` is 7, taken 300 times),
// so fewer than 48 whole ones would fit into the 100,000 characters allowed below. More than 300
// skills can only get there with their descriptions cut.
it('tells the model of thousands of skills in short, and of those of the project last', async () => {
  const skill = (id: string, folder: string) => ({
    id,
    name: id,
    description: `${id} `.repeat(300),
    enabled: true,
    scope: GLOBAL_SCOPE,
    path: `${folder}/${id}.md`,
  });
  // `mine` stands last in the list and outside the project's folder, yet is expected first: skills
  // from within the project are the ones to go when space runs out.
  const skills = [
    ...Array.from({ length: 2000 }, (_, index) => skill(`many-${index}`, '/work/.agents/skills')),
    skill('mine', '/home/me'),
  ];
  const { launch } = setUp({ 'skills.active': { skills } });
  const { sidecarParams } = await launch({ projectPath: '/work' });
  expect(sidecarParams.pluginSkills[0]).toMatchObject({ id: 'mine' });
  expect(sidecarParams.pluginSkills.length).toBeGreaterThan(300);
  expect(JSON.stringify(sidecarParams.pluginSkills).length).toBeLessThan(100_000);
});

it('works without a project', async () => {
  const { launch, sessionProjects, toolsForProject, host } = setUp();
  // A path of nothing but spaces counts as no project.
  const { projectPath, sidecarParams } = await launch({ projectPath: ' ' });
  expect(projectPath).toBeUndefined();
  expect(sidecarParams.projectMemory).toBeUndefined();
  // The folder noted before is cleared, not kept; otherwise the session would go on working in
  // `/before`.
  expect(await sessionProjects.of('s')).toBeUndefined();
  expect(toolsForProject).toHaveBeenCalledWith(null);
  // An explicit null is passed on. Were it undefined, `refreshUserMcp` would take its default and
  // ask for the servers of `/window`.
  expect(host.calls).toContainEqual(['mcp.active', { projectPath: null }]);
});

const failing = () => {
  throw new Error('no');
};

// Each row gives the host's answers, the expected instruction texts in their order and the
// expected memory. The `a` comes from the instruction chain in `setUp` and stays first. A single
// folder adds no text about roots. A group context decides the memory alone: in the first row it
// has none, and the project's own `remembered` is not used in its place. Only when the context
// cannot be read does that one count.
it.each<[string, FakeHost['answers'], string[], string | undefined]>([
  [
    'one folder',
    { 'project.group.context': { context: { roots: [{ path: '/work' }] } } },
    ['a'],
    undefined,
  ],
  [
    'three folders, instructions and a memory',
    {
      'project.group.context': {
        context: {
          roots: [{ path: '/work' }, { path: '/b' }, { path: '/c' }],
          instructions: ' Be kind. ',
          memory: { content: 'group' },
        },
      },
    },
    [
      'a',
      'Primary root: /work\nAdditional root: /b\nAdditional root: /c\nUse an absolute path when reading or editing an additional root.',
      'Be kind.',
    ],
    'group',
  ],
  ['a store that does not answer', { 'project.group.context': failing }, ['a'], 'remembered'],
  [
    'a store that knows nothing',
    { 'project.group.context': failing, 'project.memory.get': failing },
    ['a'],
    undefined,
  ],
])('tells of a project with %s', async (_, answers, contents, memory) => {
  const { sidecarParams } = await setUp(answers).launch({ projectPath: '/work' });
  const { projectInstructions, projectMemory } = sidecarParams;
  expect(projectInstructions?.entries.map(({ content }) => content)).toEqual(contents);
  expect(projectMemory).toBe(memory);
});

it('names the models that subagents may use, each in a way that means only one', async () => {
  // Only the first model should be named: `gpt-6-sol` is not offered to subagents, and
  // `MiniMax-H3` is left out although it is marked as available.
  const models = [
    { id: 'gpt-6-luna', availableForSubagents: true },
    { id: 'gpt-6-sol' },
    { id: 'MiniMax-H3', availableForSubagents: true },
  ];
  const alone = setUp({ 'providers.list': { providers: [provider('a', { models })] } });
  // With one provider of the vendor, the vendor's key is a clear enough prefix.
  expect((await alone.launch()).sidecarParams.subagentModelKeys).toEqual(['tessary/gpt-6-luna']);

  // Two providers now share the vendor `tessary`, so the prefix becomes the provider's id. The key
  // of `b` cannot be read: its models are dropped, the launch goes on, and the name for `a` still
  // uses the id.
  const providers = [provider('a', { models }), provider('b', { models })];
  const two = setUp({
    'providers.list': { providers },
    'providers.getSecret': ({ id }) => (id === 'b' ? failing() : { value: 'key' }),
  });
  const { sidecarParams } = await two.launch();
  expect(sidecarParams.subagentModelKeys).toEqual(['a/gpt-6-luna']);
  expect(sidecarParams.subagentProviders['a/gpt-6-luna']).toMatchObject({
    id: 'a',
    apiKey: 'key',
    supportsReasoning: true,
  });
});

it("reads the user's subagents, and reports what is wrong with them without any key", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'launch-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'mine.md');
  // The model belongs to no provider here. That is reported as a problem, but the subagent is
  // still handed over.
  await writeFile(path, '---\ndescription: d\nmodel: nobody/x\n---\nDo it.');
  // No file is written for `lost`, so reading it fails; that must cost only this one subagent and
  // not the list.
  const subagents = [
    { id: 'mine', name: 'Mine', path },
    { id: 'lost', name: 'Lost', path: join(folder, 'lost.md') },
  ].map((subagent) => ({ ...subagent, enabled: true, scope: GLOBAL_SCOPE }));
  const { launch, logger } = setUp({ 'agents.active': { subagents } });
  const { sidecarParams } = await launch();
  expect(sidecarParams.subagents[0]).toMatchObject({ name: 'mine', source: 'user' });
  // The third argument of the logger is the message. The order shows that files are read before
  // their definitions are checked.
  expect(logger.app.mock.calls.map(([, , message]) => message)).toEqual([
    'subagent document unreadable',
    'subagent definitions have problems',
  ]);
  // The fake keys all begin with these words, so finding them in the log would mean that a
  // provider was logged with its key.
  expect(JSON.stringify(logger.app.mock.calls)).not.toContain('key of');
});

it('does without lists that cannot be read', async () => {
  // One list fails with an ordinary error, the other because the host is gone. Both come back
  // empty, but only the first is logged: an absent host is expected and would otherwise add a
  // warning for each list.
  const { runtime, logger } = setUp({
    'skills.active': failing,
    'agents.disabledBuiltins': () => {
      throw new CodedError('HOST_UNAVAILABLE', 'gone');
    },
  });
  expect(await runtime.activeUserSkills('/work')).toEqual([]);
  expect(await runtime.disabledBuiltinSubagents()).toEqual([]);
  expect(logger.app.mock.calls).toEqual([['plugin', 'warn', 'skills list failed', { data: 'no' }]]);
});
