import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import type { Backends, IpcRegistrar } from '#main/core';
import { managedProjectPath } from '#main/workspace';
import { pathIsWithin, readRegularFile, replaceFile } from '#node/files';
import { CodedError } from '#shared/errors';
import type { InstructionFile } from '#shared/ipc';

export interface InstructionIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  /** The user's own file, which counts in every project. */
  globalInstructionPath(): string;
}

/** More than anybody would edit in a text field, and than the agent is ever told. */
const MAX_BYTES = 4 * 1024 * 1024;

const wrong = (message: string) => new CodedError('INVALID_ARGUMENT', message);

/** Keeps every byte of a text, and fails for a file that holds something else. */
const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

function decode(bytes: Buffer, path: string): string {
  try {
    return decoder.decode(bytes);
  } catch {
    throw new Error(`${path} is no text in UTF-8`);
  }
}

/** Fails for a file that is there but can't be read: an editor would overwrite it with nothing. */
async function read(scope: InstructionFile['scope'], path: string): Promise<InstructionFile> {
  const file = await readRegularFile(path, MAX_BYTES).catch((error) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
  if (file?.isWhole === false) throw new Error(`${path} has over ${MAX_BYTES} bytes`);
  const bytes = file?.bytes;
  return { scope, path, content: bytes ? decode(bytes, path) : '', exists: bytes !== undefined };
}

/** Registers the requests about what the user tells the agent before every task. */
export function registerInstructionIpc(options: InstructionIpcOptions): void {
  const { registrar, backends, globalInstructionPath } = options;

  /** The file of a project that the application knows. */
  async function projectFile(projectPath: unknown): Promise<string> {
    const folder = await managedProjectPath(backends.host(), projectPath);
    const file = join(folder, 'AGENTS.md');
    // A project's link must not choose which other file of the user is edited here.
    const target = await realpath(file).catch(() => undefined);
    if (target && !pathIsWithin(await realpath(folder), target)) {
      throw new CodedError('PERMISSION_DENIED', 'AGENTS.md leads out of the project');
    }
    return file;
  }

  registrar.handle('agentInstructionsGet', async (request) => {
    const global = await read('global', globalInstructionPath());
    if (!request || !('projectPath' in request)) return { global };
    return { global, project: await read('project', await projectFile(request.projectPath)) };
  });

  registrar.handle('agentInstructionsSave', async (request) => {
    const { scope, content, projectPath, known } = request ?? {};
    if (scope !== 'global' && scope !== 'project') throw wrong('instruction scope required');
    if (typeof content !== 'string') throw wrong('instruction content required');
    const path = scope === 'global' ? globalInstructionPath() : await projectFile(projectPath);
    // Text that the user has not seen must not be overwritten.
    const current = await read(scope, path);
    if (known !== undefined && known !== current.content) {
      throw new CodedError('CONFLICT', `${path} was changed meanwhile`);
    }
    await replaceFile(path, content);
    return { file: { scope, path, content, exists: true } };
  });
}
