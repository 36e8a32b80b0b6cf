// Holds our client of MCP servers against the protocol's conformance suite, which npm fetches. The
// suite starts this program again for every scenario, with the address of a server.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import process from 'node:process';
import { createMcpOAuthManager, createMcpServerClient } from '#main/mcp';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { McpOAuthEvent } from '#shared/ipc';
import { runSuite } from './suite.ts';

const LIMIT_MS = 10_000;

/** What our client leaves out on purpose. The suite also complains when one of these passes. */
const LEFT_OUT = [
  'elicitation-sep1034-client-defaults',
  'sse-retry',
  'auth/basic-cimd',
  'auth/scope-from-www-authenticate',
  'auth/scope-from-scopes-supported',
  'auth/scope-step-up',
  'auth/token-endpoint-auth-basic',
  'auth/pre-registration',
  'auth/2025-03-26-oauth-endpoint-fallback',
  'auth/client-credentials-jwt',
  'auth/client-credentials-basic',
  'auth/cross-app-access-complete-flow',
];

/** Keeps secrets for as long as the program runs. */
function createSecretHost(): Pick<HostClient, 'call'> {
  const secrets = new Map<string, string>();
  const answers: Record<string, (params: { secretRef: string; value: string }) => unknown> = {
    'secrets.set': ({ secretRef, value }) => secrets.set(secretRef, value),
    'secrets.getForRuntime': ({ secretRef }) => ({ value: secrets.get(secretRef) ?? null }),
    'secrets.delete': ({ secretRef }) => secrets.delete(secretRef),
  };
  return {
    call: (async (method: string, params: { secretRef: string; value: string }) =>
      answers[method]?.(params)) as HostClient['call'],
  };
}

/** Agrees to everything, as a browser in which somebody does. */
async function browse(address: string): Promise<void> {
  const response = await fetch(address, { redirect: 'manual' });
  const location = response.headers.get('location');
  if (location) await browse(new URL(location, address).href);
}

async function meetServer(url: string): Promise<void> {
  const server = { id: 'suite', label: 'Suite', transport: 'http', url, enabled: true } as const;
  const host = createSecretHost() as HostClient;
  let end = (_: McpOAuthEvent) => {};
  const ended = new Promise<McpOAuthEvent>((resolve) => {
    end = resolve;
  });
  const signIn = createMcpOAuthManager({
    backends: { host: () => host },
    logger: { app: (_, __, message, fields) => console.error(message, fields) },
    allowInsecureUserEndpointsEnabled: () => false,
    openExternal: browse,
    renderHtml: (isSignedIn, message) => `${isSignedIn} ${message}`,
    emit: (event) => ['done', 'error'].includes(event.kind) && end(event),
    onAuthorized: async ({ id }) => ({ serverId: id, state: 'ready', toolCount: 0, updatedAt: 0 }),
  });

  async function tryTools(): Promise<void> {
    const token = await signIn.getValidAccessToken(server);
    const values = token ? { authorization: `Bearer ${token}` } : undefined;
    const client = createMcpServerClient({ server, values });
    for (const { name } of await client.connect()) await client.callTool(name, { a: 5, b: 3 });
    await client.close();
  }

  try {
    await tryTools();
  } catch (error) {
    const isRefused = error instanceof CodedError && error.message.endsWith('401');
    if (!isRefused) throw error;
    signIn.start(server);
    const event = await ended;
    if (event.kind === 'error') throw new Error(event.message);
    await tryTools();
  }
}

async function runClientSuite(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'conformance-'));
  const baseline = join(folder, 'left-out.yml');
  writeFileSync(baseline, `client:\n${LEFT_OUT.map((name) => `  - ${name}\n`).join('')}`);
  // The suite parts the command at its blanks.
  const command = [process.execPath, import.meta.filename].map((path) => relative('', path));
  const status = await runSuite(
    ...['client', '--suite', 'all', '--command', command.join(' ')],
    ...['--expected-failures', baseline, '--output-dir', join(folder, 'results')],
    ...['--timeout', String(LIMIT_MS)],
  );
  rmSync(folder, { recursive: true });
  return status;
}

if (process.env.MCP_CONFORMANCE_SCENARIO) {
  // The suite waits for the end of a program that it has given up.
  setTimeout(() => process.exit(1), LIMIT_MS).unref();
  await meetServer(process.argv.at(-1) ?? '');
} else process.exitCode = await runClientSuite();
