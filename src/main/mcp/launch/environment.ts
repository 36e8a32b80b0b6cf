import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import type { Environment } from './programs.ts';

const PROBE_TIMEOUT_MS = 5000;

/**
 * The variables that a server inherits. Others, such as keys that somebody has exported, are kept
 * from programs that a stranger may have written.
 */
const MCP_STDIO_HOST_ENV_KEYS = [
  ...['PATH', 'Path'],
  ...['SystemRoot', 'SYSTEMROOT', 'windir'],
  ...['TEMP', 'TMP', 'TMPDIR'],
  ...['LANG', 'LC_ALL'],
  ...['HOME', 'USER', 'LOGNAME', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'APPDATA', 'LOCALAPPDATA'],
  ...['ProgramData', 'ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432'],
  ...['PATHEXT', 'ComSpec', 'COMSPEC', 'NoDefaultCurrentDirectoryInExePath'],
  ...['FNM_DIR', 'FNM_ARCH', 'NVM_HOME', 'NVM_SYMLINK', 'VOLTA_HOME', 'CARGO_HOME'],
  ...['XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_CONFIG_HOME'],
  // The certificates of a company that looks into encrypted connections.
  ...['NODE_USE_SYSTEM_CA', 'NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR'],
];

/** Asks the user's command shell, which has read their start files, for its PATH. */
function defaultProbe(): Promise<string | undefined> {
  const shells = [process.env.SHELL, '/bin/zsh', '/bin/bash', '/bin/sh'];
  const shell = shells.find((path) => path && existsSync(path));
  if (!shell) return Promise.resolve(undefined);
  return new Promise((resolve) => {
    // A session of its own, or it would take hold of the terminal that the application came from.
    const child = spawn(shell, ['-lic', 'printf %s "$PATH"'], {
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: true,
    });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    const end = (path?: string) => {
      clearTimeout(limit);
      child.stdout.destroy();
      resolve(path);
    };
    const limit = setTimeout(() => {
      child.kill('SIGKILL');
      end();
    }, PROBE_TIMEOUT_MS);
    child.on('error', () => end());
    // Start files may greet first.
    child.on('close', (code) => end(code === 0 ? output.trim().split(/\r?\n/).at(-1) : undefined));
  });
}

let loginPath: Promise<string | undefined> | undefined;

/**
 * The PATH of the user's terminals, which an application that was started from the desktop lacks.
 * It is asked for once; call it early, since start files can take seconds.
 */
export function probedLoginPath(): Promise<string | undefined> {
  loginPath ??= process.platform === 'win32' ? Promise.resolve(undefined) : defaultProbe();
  return loginPath;
}

const wellKnownUserBinDirs = () =>
  [
    '/opt/homebrew/bin',
    '/opt/homebrew/sbin',
    '/usr/local/bin',
    join(homedir(), '.local/bin'),
    join(homedir(), '.cargo/bin'),
  ].filter((folder) => existsSync(folder));

/**
 * The path on which a server's program is looked for: that of a terminal, then the usual places,
 * then our own.
 */
export function userLookupPath(inherited: string, login: string | undefined): string {
  if (process.platform === 'win32') return inherited;
  const entries = [...(login ?? '').split(':'), ...wellKnownUserBinDirs(), ...inherited.split(':')];
  return [...new Set(entries.filter(Boolean))].join(':');
}

/** All variables that a server's program gets. Its own win over those of the application. */
export function mcpProcessEnv(
  own: Readonly<Record<string, string>>,
  options: { pluginId?: string | undefined; login?: string | undefined; env?: Environment } = {},
): Record<string, string> {
  const { pluginId, login, env = process.env } = options;
  const inherited = MCP_STDIO_HOST_ENV_KEYS.flatMap((name) =>
    env[name] ? [[name, env[name]]] : [],
  );
  const path = userLookupPath(env.PATH ?? env.Path ?? '', login);
  return {
    ...(pluginId && { WEXA_PLUGIN_ID: pluginId }),
    NODE_ENV: env.NODE_ENV || 'production',
    ...Object.fromEntries(inherited),
    ...(path && { PATH: path }),
    ...own,
  };
}
