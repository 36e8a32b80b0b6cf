// How late a prompt reaches the model with ten connected MCP servers (130 tools), beside one in a
// project without any.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { compare } from '#test/compare';
import { fetchPackages } from '#test/fetched-packages';
import { startWholeApplication } from '#test/whole-application';

const SERVERS = 10;
const ROUNDS = 30;

// This has to stand in the environment before the application starts, so that code which reads it
// at the start finds it.
process.env.TESSARY_MODEL_SPEED = '0';
const packages = fetchPackages('@modelcontextprotocol/server-everything@2026.8.31');
const { application, folder, end } = await startWholeApplication();
const { children, events, invokeInternal } = application;

const projects = ['without', 'with'].map((name) => join(folder, name));
const [without = '', withServers = ''] = projects;
for (const project of projects) mkdirSync(project);
const program = packages.path('@modelcontextprotocol/server-everything/dist/index.js');
// All ten run the same program and differ only in their id. Their scope names one project, which
// keeps the other one without servers.
for (let index = 0; index < SERVERS; index += 1) {
  const server = {
    id: `server-${index}`,
    label: 'Everything',
    enabled: true,
    scope: { mode: 'projects', projects: [withServers] },
    transport: 'stdio' as const,
    command: process.execPath,
    args: [program],
  };
  await children.host?.call('mcp.upsert', { server });
}

/**
 * The listener is registered once and looks up this variable at every event, so each prompt can
 * put its own function here.
 */
let tell = (_: string) => {};
events.agent.event(({ envelope }) => tell(envelope.event.type));

/** Times prompts until the model begins to answer. */
async function promptIn(projectPath: string) {
  // The session is made once, outside the timed part, and every prompt of that project goes into
  // it.
  const { session } = await invokeInternal('sessionCreate', { projectPath });
  return async () => {
    const started = performance.now();
    let taken = 0;
    const ended = new Promise<void>((resolve) => {
      tell = (type) => {
        // Only the first update counts: after 80 ms has been noted, one at 95 ms leaves it as it
        // is. The function is set before the prompt is sent, so no early event is missed.
        if (type === 'message_update') taken ||= performance.now() - started;
        if (type === 'agent_end') resolve();
      };
    });
    await invokeInternal('agentPrompt', { sessionId: session.id, content: 'say hello' });
    // Waiting for the end of the turn keeps two prompts from overlapping and sharing the one
    // listener.
    await ended;
    return taken;
  };
}

const ways = {
  'no servers': await promptIn(without),
  'ten servers': await promptIn(withServers),
};
/**
 * This prompt is timed apart, or the cost of connecting would fall into the rounds compared below.
 */
const first = await ways['ten servers']();
console.log(`the first prompt, which connects ten servers: ${first.toFixed(0)} ms`);
await compare('a prompt, until the model answers', ways, ROUNDS);
await end();
packages.remove();
