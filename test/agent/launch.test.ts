/*
 * Starts the built host and sidecar as programs beside a development service, wires the
 * application's parts around them, and has a question about a file answered. The address of the
 * service is put into the environment first, then the host is greeted and given to the sidecar,
 * and only then are the remaining parts imported. The test resolves what a session needs for its
 * launch, begins a turn at the host and sends the prompt to the sidecar. The same wiring then
 * serves two requests without a session: a title and a better draft.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { AgentSidecar, HostProcess } from '#main/children';
import { createContributions } from '#main/contributions';
import { createMainEvents, createSessionProjects } from '#main/core';
import type { AgentEventEnvelope } from '#shared/chat';
import { fakeBackends } from '#test/fake-host';
import { type RunningService, startService } from '#test/service';

// From a new installation to the agent's answer, with the real service, store and agent.

let folder: string;
let service: RunningService;
let host: HostProcess;
let sidecar: AgentSidecar;
/**
 * Takes the bundles from `dist`, relative to the working directory, so they have to be built
 * before the test runs.
 */
const program = (name: string) => resolve('dist/companions', `${name}.mjs`);

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'launch-'));
  service = await startService(join(folder, 'service'));
  process.env.TESSARY_SERVICE_URL = service.url;
  const onStderr = () => {};
  host = new HostProcess({
    binaryPath: program('host-core'),
    dataDir: join(folder, 'data'),
    onStderr,
  });
  await host.handshake();
  sidecar = new AgentSidecar({
    launch: { command: process.execPath, args: [program('agent-sidecar')] },
    onStderr,
  });
  // Has to come before the first prompt, whose tools need the host.
  sidecar.setHost(host);
});

afterAll(async () => {
  // The programs and the service use the folder, so they have to be gone before it is removed.
  await Promise.all([host.dispose(), sidecar.dispose(), service.stop()]);
  await rm(folder, { recursive: true });
});

/** Composes the application's parts; only now, since the service's address is read at the start. */
async function assemble() {
  const providers = await import('#main/providers');
  const agent = await import('#main/agent');
  const { createOneShotRequests, createInstructions, createOneShot } = await import(
    '#main/prompts'
  );
  const { createSidecarEquipment } = await import('../../src/main/composition/desktop-tools.ts');
  const { createBuiltinSkills } = await import('#main/skills');

  // Tells the host about the service and its key before anything asks for a model.
  await providers.provideDevelopmentService(host, { TESSARY_SERVICE_KEY_FILE: service.keyFile });
  const backends = fakeBackends(() => host);
  const modelsDevCatalog = new providers.ModelsDevCatalog({
    catalogPath: resolve('resources/models/catalog.json'),
    fetchPublic: fetch,
  });
  const events = createMainEvents();
  // The launches and the sidecar's equipment get the same objects, so that both see the same
  // providers, instructions and contributions.
  const common = {
    backends,
    logger: { app() {} },
    dataDir: join(folder, 'data'),
    providers: providers.createProviderCatalogRuntime(backends, modelsDevCatalog),
    instructions: createInstructions({ home: folder }),
    contributions: createContributions(),
    builtinSkills: createBuiltinSkills('/nowhere'),
    desktopTools: ['Skill'],
    sessionProjects: createSessionProjects({ getHost: () => null }),
    pluginActiveInProject: () => true,
  };
  const launches = agent.createSessionLaunchRuntime({
    ...common,
    modelsDevCatalog,
    userMcp: { setRecords() {}, toolsForProject: async () => [] },
    untilPluginsStarted: async () => {},
    currentWorkspacePath: () => null,
  });
  // This gives back a function, which is applied to the sidecar at once. The launches must exist
  // by then, as they are passed in as its extensions.
  createSidecarEquipment({
    ...common,
    loadNewPlugin: async () => {},
    getAgentHostBridge: () => ({}) as never,
    events,
    sendToRenderer: () => {},
    vendorOAuth: providers.createVendorOAuth(),
    extensions: launches,
    agentExtensions: {} as never,
    browserHost: {} as never,
    network: { withHttpProxy: (run) => run({}) },
    mediaScript: '',
  })(sidecar);
  return { launches, oneShotRequests: createOneShotRequests(createOneShot()) };
}

it('has the agent answer in a project, names the session and improves a draft', async () => {
  const projectPath = join(folder, 'project');
  await mkdir(projectPath);
  // These words must turn up in the launch as the project's instructions.
  await writeFile(join(projectPath, 'AGENTS.md'), 'Be brief.');
  // The line break at the end opens no third line: the answer has to speak of 2.
  await writeFile(join(projectPath, 'notes.txt'), 'one\ntwo\n');
  const { launches, oneShotRequests } = await assemble();

  const settings = await host.call('settings.get');
  const created = await host.call('session.create', { projectPath, permissionMode: 'auto' });
  const { id: sessionId } = created.session;
  const launch = await launches.resolveAgentRuntimeLaunch(sessionId, created.session, settings);
  expect(launch.sidecarParams).toMatchObject({
    projectInstructions: { entries: [{ content: 'Be brief.' }] },
    provider: { modelId: 'gpt-6-luna', supportsReasoning: true, supportsVision: true },
    thinkingLevel: 'medium',
  });

  const { providerId, modelId, sidecarParams } = launch;
  // The host gives out the id of the turn, so the turn is begun there before the sidecar hears of
  // it.
  const { turnId } = await host.call('session.beginTurn', { sessionId, providerId, modelId });
  // Listens before the prompt is sent, so that even a quick end is not missed. An error settles it
  // as well; the test then fails at the check of the type instead of waiting until time runs out.
  const end = new Promise<AgentEventEnvelope>((settle) => {
    sidecar.onNotification((method, envelope) => {
      if (method !== 'agent.event') return;
      if (['agent_end', 'error'].includes(envelope.event.type)) settle(envelope);
    });
  });
  const replies: string[] = [];
  sidecar.onNotification((method, params) => {
    if (method !== 'agent.event') return;
    if (params.event.type === 'message_end') replies.push(params.event.message.content);
  });
  await sidecar.call('agent.prompt', {
    ...sidecarParams,
    turnId,
    content: 'read notes.txt',
    attachments: [],
    userMessageId: 'm',
  });
  expect((await end).event.type).toBe('agent_end');
  // The replies are joined because the turn has several messages, and the first may hold only the
  // call of a tool.
  expect(replies.join('\n')).toContain('`notes.txt` has 2 lines');

  // No session is involved here: an empty selection leaves the choice of the model to the
  // settings.
  const { provider } = await launches.resolveChatModel({}, settings, { thinkingLevel: 'off' });
  expect(
    await oneShotRequests.summarizeSessionTitle(
      provider,
      'please read notes.txt',
      undefined,
      'off',
    ),
  ).toBe('Read notes.txt');
  // The draft must come back as a sentence of its own and be followed by at least one more.
  expect(await oneShotRequests.enhancePromptDraft(provider, 'fix the login', 'off')).toMatch(
    /^Fix the login\. .+\.$/,
  );
});
