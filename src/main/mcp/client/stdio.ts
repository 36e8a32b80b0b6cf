import { isUtf8 } from 'node:buffer';
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import process from 'node:process';
import type { Readable, Writable } from 'node:stream';
import { endTree } from '#main/core';
import { cutText } from '#shared/values';
import { type CommandPolicy, resolveMcpCommand } from '../launch/command.ts';
import { mcpProcessEnv, probedLoginPath } from '../launch/environment.ts';
import { type McpStdioLaunch, resolveMcpStdioLaunch } from '../launch/stdio-launch.ts';
import { type McpTransport, type McpTransportHandlers, mcpError } from './transport.ts';

/** The longest message, counted as text. */
const MAX_STDIO_LINE_BYTES = 4 * 1024 * 1024;
const FORCED_END_MS = 1000;
/** What is kept of a program's complaints, and what is shown of their beginning and their end. */
const MAX_COMPLAINT = 8192;
const SHOWN_COMPLAINT = 220;
/** Bytes that may wait for a server that is busy with earlier ones. */
const MAX_UNREAD = 16 * 1024 * 1024;

export interface StdioTransportOptions {
  /** The program's working folder, which a plugin's command may not leave. */
  rootPath: string;
  commandPolicy?: CommandPolicy | undefined;
  command: string;
  args: string[];
  env: Readonly<Record<string, string>>;
  pluginId?: string | undefined;
}

type Child = ChildProcessByStdio<Writable, Readable, Readable>;

/** Programs complain in UTF-8, and the interpreter of Windows in the system's code page. */
function decodeMcpStderr(piece: Buffer, { windowsVerbatimArguments }: McpStdioLaunch): string {
  const isOld = windowsVerbatimArguments && !isUtf8(piece);
  return new TextDecoder(isOld ? 'gbk' : 'utf-8').decode(piece);
}

/** Places in the code. The reason stands before them, or at the very end. */
const PLACE_IN_CODE = /^\s+at |^\s*\^+\s*$|^(?:node|file):\S+:\d+$/;

/** Why a program has ended, by what it said. */
export function complaintOf(output: string): string {
  const lines = output.split(/\r?\n/).filter((line) => line.trim() && !PLACE_IN_CODE.test(line));
  const text = lines.join('\n').trim();
  if (text.length <= 2 * SHOWN_COMPLAINT) return text;
  return `${cutText(text, SHOWN_COMPLAINT)}…${cutText(text, SHOWN_COMPLAINT, 'end')}`;
}

/** Asks the server, and all that it has started, to end. On Windows, its closed input says so. */
function askToEnd({ pid }: Child): void {
  if (!pid || process.platform === 'win32') return;
  try {
    process.kill(-pid, 'SIGTERM');
  } catch {
    // All of it has ended.
  }
}

/** Splits what comes in pieces into lines; false once a line is longer than it may be. */
function lineReader(onLine: (line: string) => void): (piece: string) => boolean {
  let rest = '';
  return (piece) => {
    if (rest.length + piece.length > MAX_STDIO_LINE_BYTES) return false;
    const lines = piece.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? '';
    for (const line of lines) onLine(line);
    return true;
  };
}

function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    // Many programs greet, or log to the wrong place.
    return undefined;
  }
}

/** Starts a server's program. One JSON value a line goes in and comes out. */
export async function createStdioTransport(
  server: StdioTransportOptions,
  { onMessage, onClose }: McpTransportHandlers,
): Promise<McpTransport> {
  const { rootPath, command, args, pluginId } = server;
  const allowed = resolveMcpCommand(rootPath, command, server.commandPolicy);
  const env = mcpProcessEnv(server.env, { pluginId, login: await probedLoginPath() });
  const launch = resolveMcpStdioLaunch(allowed, args, env, {
    env: { ...process.env, PATH: env.PATH ?? process.env.PATH },
  });
  const child = spawn(launch.command, launch.args, {
    cwd: rootPath,
    env: launch.env,
    stdio: ['pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    windowsHide: launch.windowsHide,
    windowsVerbatimArguments: launch.windowsVerbatimArguments,
  });

  let isOpen = true;
  let complaint = '';
  let isStopping = false;
  const gone = new Promise<void>((resolve) => {
    child.on('close', resolve);
    child.on('error', () => resolve());
  });

  function end(reason?: string): void {
    if (isOpen && reason !== undefined) onClose(reason);
    isOpen = false;
  }

  function stop(): void {
    if (isStopping) return;
    isStopping = true;
    child.stdin.destroy();
    askToEnd(child);
    setTimeout(() => {
      endTree(child);
      child.stdout.destroy();
      child.stderr.destroy();
    }, FORCED_END_MS).unref();
  }

  const complain = (text: string) => {
    complaint = cutText(complaint + text, MAX_COMPLAINT, 'end');
  };
  const readLines = lineReader((line) => {
    const message = parsed(line);
    // Some say there what they lack.
    if (message === undefined) complain(`${line}\n`);
    else if (isOpen) onMessage(message);
  });
  child.stdout.setEncoding('utf8').on('data', (piece: string) => {
    if (!isOpen || readLines(piece)) return;
    end('mcp server sent an oversized message');
    child.stdout.destroy();
    stop();
  });
  child.stderr.on('data', (piece: Buffer) => {
    complain(decodeMcpStderr(piece, launch));
  });
  // A server that goes while it is written to says so by its exit.
  child.stdin.on('error', () => {});
  child.on('error', (error: NodeJS.ErrnoException) => {
    end(
      error.code === 'ENOENT'
        ? `command not found: ${command}. Install it or add it to PATH.`
        : error.message,
    );
  });
  // Children of the server may hold the pipes open. The last answers are still read from them.
  child.on('exit', stop);
  child.on('close', (code) => {
    const reason = `mcp server exited with code ${code ?? 0}`;
    const why = complaintOf(complaint);
    end(why ? `${reason}: ${why}` : reason);
  });

  return {
    async send(message) {
      if (!isOpen || !child.stdin.writable) {
        throw mcpError('UNAVAILABLE', 'mcp server is not running');
      }
      if (child.stdin.writableLength > MAX_UNREAD) {
        throw mcpError('UNAVAILABLE', 'mcp server does not read its messages');
      }
      child.stdin.write(`${JSON.stringify(message)}\n`);
    },
    async close() {
      end();
      stop();
      await gone;
    },
  };
}
