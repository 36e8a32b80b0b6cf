import { statSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '#shared/errors';

/** The folders with the application's files. */
export interface ApplicationFolders {
  /** Of what is shipped with the application. */
  resourcesPath: string;
  /** Of the main process's own program. */
  programPath: string;
}

const find = (paths: string[], type: 'isFile' | 'isDirectory') =>
  paths.find((path) => statSync(path, { throwIfNoEntry: false })?.[type]());

/** The program named in the environment, that of the application, or that of a development build. */
export function resolveHostBinary(
  { resourcesPath, programPath }: ApplicationFolders,
  { env = process.env, platform = process.platform } = {},
): string {
  const named = env.WEXA_DESKTOP_HOST_BIN;
  const name = `wexa-desktop-host-core${platform === 'win32' ? '.exe' : ''}`;
  const binary = find(
    [
      ...(named ? [named] : []),
      join(resourcesPath, 'bin', name),
      join(programPath, '..', 'companions', 'host-core.mjs'),
    ],
    'isFile',
  );
  if (binary) return binary;
  throw new CodedError(
    'HOST_UNAVAILABLE',
    'host-core binary not found. Run "npm run build" to build it.',
  );
}

/** The plugins that come with the application; host-core keeps its list of them up to date. */
export function resolveBuiltinPluginsDir({
  resourcesPath,
  programPath,
}: ApplicationFolders): string | null {
  const folders = [
    join(resourcesPath, 'plugins'),
    join(programPath, '..', '..', 'resources', 'plugins'),
  ];
  return find(folders, 'isDirectory') ?? null;
}
