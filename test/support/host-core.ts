import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { PROTOCOL_VERSION } from '#shared/app';
import type { TranscriptMessage } from '#shared/chat';
import { rpcErrorFromWire } from '#shared/errors';
import type { HostMethods, HostNotifications } from '#shared/host';
import { type CallArguments, type Result, readNdjsonLines } from '#shared/rpc';

/** The program's file. */
export const HOST_CORE = fileURLToPath(
  new URL('../../dist/companions/host-core.mjs', import.meta.url),
);

/** Loaded before it, by the options that ask for them. */
const MODULES = {
  isAskedOnly: 'asked-only.mjs',
  hasOneName: 'one-name.mjs',
  keepsFolders: 'stuck-folders.mjs',
} as const;

/** Writes past the limit fail, as on a full disk, instead of ending the program. */
const LIMITED = 'trap "" XFSZ; ulimit -f "$0"; exec "$@"';

export interface HostCoreOptions {
  /** No file may grow beyond so many blocks of 512 bytes. */
  fileBlocks?: number;
  /** The user's home folder, with the files outside the application's own. */
  home?: string;
  /** Does nothing by itself, such as a look at what has changed: the test says when. */
  isAskedOnly?: boolean;
  /** Its disk takes "Report" and "report" for one name, as on macOS and Windows. */
  hasOneName?: boolean;
  /** Never gets beyond the deletion of a folder, where the test ends it. */
  keepsFolders?: boolean;
}

interface Waiting {
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

/** The real program, spoken to over its pipes. */
export class HostCore {
  readonly notifications: { method: string; params: unknown }[] = [];
  /** All that it wrote on its standard error. */
  errorOutput = '';
  /** Settles with its exit code, or the signal that ended it. */
  readonly exit: Promise<number | string | null>;

  private readonly child: ChildProcessWithoutNullStreams;
  private readonly waiting = new Map<string, Waiting>();
  private lastId = 0;

  constructor(
    readonly dataDir: string,
    { fileBlocks, home, ...modules }: HostCoreOptions = {},
  ) {
    if (!existsSync(HOST_CORE)) {
      throw new Error(`run "npm run build" first: ${HOST_CORE} is missing`);
    }
    const options = {
      env: {
        ...process.env,
        WEXA_DESKTOP_DATA_DIR: dataDir,
        WEXA_DESKTOP_AGENTS_DIR: join(dataDir, 'agents'),
        ...(home && { HOME: home }),
      },
      stdio: 'pipe',
    } as const;
    const loaded = Object.entries(MODULES).flatMap(([option, file]) =>
      modules[option as keyof typeof MODULES]
        ? ['--import', new URL(file, import.meta.url).href]
        : [],
    );
    const given = [...loaded, HOST_CORE];
    this.child = fileBlocks
      ? spawn('sh', ['-c', LIMITED, String(fileBlocks), process.execPath, ...given], options)
      : spawn(process.execPath, given, options);
    const { stdin, stdout, stderr } = this.child;
    readNdjsonLines(stdout, (line) => this.receive(JSON.parse(line)));
    stderr.on('data', (chunk) => {
      this.errorOutput += chunk;
    });
    stdin.on('error', () => {});
    this.exit = new Promise((resolve) => {
      this.child.once('close', (code, signal) => {
        resolve(signal ?? code);
        for (const { reject } of this.waiting.values()) reject(new Error('host-core has ended'));
      });
    });
  }

  call<Name extends keyof HostMethods & string>(
    method: Name,
    ...[params]: CallArguments<HostMethods, Name>
  ): Promise<Result<HostMethods, Name>> {
    return this.request(method, params) as Promise<Result<HostMethods, Name>>;
  }

  /** Any request, also one that the contract does not allow. */
  request(method: string, params: unknown = {}): Promise<unknown> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) {
      return Promise.reject(new Error(`host-core has ended: ${this.errorOutput}`));
    }
    const id = String(++this.lastId);
    const answer = new Promise((resolve, reject) => this.waiting.set(id, { resolve, reject }));
    this.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
    return answer;
  }

  write(text: string): void {
    this.child.stdin.write(text);
  }

  told<Name extends keyof HostNotifications>(method: Name): HostNotifications[Name][] {
    return this.notifications
      .filter((notification) => notification.method === method)
      .map(({ params }) => params as HostNotifications[Name]);
  }

  /** Ends its input, as the desktop does. */
  async end(): Promise<number | string | null> {
    this.child.stdin.end();
    return this.exit;
  }

  /** Stops it in its tracks, or lets it go on. */
  freeze(isFrozen: boolean): void {
    this.child.kill(isFrozen ? 'SIGSTOP' : 'SIGCONT');
  }

  async kill(): Promise<void> {
    this.child.kill('SIGKILL');
    await this.exit;
  }

  private receive(message: Record<string, unknown>) {
    if (typeof message.method === 'string') {
      this.notifications.push({ method: message.method, params: message.params });
      return;
    }
    const waiting = this.waiting.get(String(message.id));
    this.waiting.delete(String(message.id));
    if (message.error) waiting?.reject(rpcErrorFromWire(message.error));
    else waiting?.resolve(message.result);
  }
}

/** Starts the program on a new data directory, or on one that was used before. */
export async function startHostCore(dataDir: string, options?: HostCoreOptions): Promise<HostCore> {
  const host = new HostCore(dataDir, options);
  await host.call('app.handshake', { protocolVersion: PROTOCOL_VERSION });
  return host;
}

/** A stored message with nothing but the necessary. */
export const message = (
  id: string,
  content = id,
  fields: Partial<TranscriptMessage> = {},
): TranscriptMessage => ({
  id,
  role: 'user',
  content,
  createdAt: '2026-09-21T08:00:00.000Z',
  status: 'complete',
  ...fields,
});

/** A folder of the test's own, and the way to be rid of it. */
export function temporaryFolder(): { path: string; remove(): void } {
  const path = mkdtempSync(join(tmpdir(), 'host-core-'));
  return { path, remove: () => rmSync(path, { recursive: true, force: true }) };
}
