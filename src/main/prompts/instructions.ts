import { homedir } from 'node:os';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { type FileStart, pathIsWithin, readProjectFile, readRegularFile } from '#node/files';
import { FOLDER_INSTRUCTIONS, GLOBAL_INSTRUCTIONS } from '#shared/documents';
import type { CustomSystemPrompt, InstructionChain } from '#shared/sidecar';
import { trimmed } from '#shared/values';

/** Largest size of all instructions of a prompt together. */
const MAX_INSTRUCTION_BYTES = 32 * 1024;
const MAX_SYSTEM_PROMPT_BYTES = 256 * 1024;

/** The beginning of a text file, trimmed; nothing for a file that is missing, blank or no file. */
async function textOf(reading: Promise<FileStart>): Promise<string | undefined> {
  try {
    // A character that the limit cuts in two is left out.
    return trimmed(new TextDecoder().decode((await reading).bytes, { stream: true }));
  } catch {
    return undefined;
  }
}

/** The folders from the root down to that of the file. */
function foldersTo(root: string, file: string): string[] {
  const folder = dirname(resolve(root, file));
  const way = pathIsWithin(root, folder) ? relative(root, folder).split(sep).filter(Boolean) : [];
  return [root, ...way.map((_, index) => join(root, ...way.slice(0, index + 1)))];
}

export interface InstructionOptions {
  home?: string;
}

/** The texts that users and projects put beside the system prompt. None of these calls fails. */
export interface Instructions {
  /** The user's own file, which counts in every project. */
  globalInstructionPath(): string;
  /** The user's own instructions first, then those of each folder down to that of the file. */
  loadInstructionChain(
    projectRoot: string | undefined,
    file?: string,
  ): Promise<InstructionChain | undefined>;
  /** The user's text that replaces the agent's own instructions, or follows them. */
  loadCustomSystemPrompt(projectPath?: string): Promise<CustomSystemPrompt | undefined>;
}

export function createInstructions({ home = homedir() }: InstructionOptions = {}): Instructions {
  const globalFile = join(home, GLOBAL_INSTRUCTIONS);
  const globalFolder = dirname(globalFile);

  async function loadInstructionChain(
    projectRoot: string | undefined,
    file = '',
  ): Promise<InstructionChain | undefined> {
    const entries: InstructionChain['entries'] = [];
    let left = MAX_INSTRUCTION_BYTES;
    const add = (source: string, content: string | undefined) => {
      if (!content) return;
      entries.push({ source, content });
      left -= Buffer.byteLength(content);
    };
    add(globalFile, await textOf(readRegularFile(globalFile, left)));
    for (const folder of projectRoot ? foldersTo(projectRoot, file) : []) {
      for (const name of FOLDER_INSTRUCTIONS) {
        const source = join(folder, name);
        const content =
          left > 0 && (await textOf(readProjectFile(projectRoot ?? '', source, left)));
        if (!content) continue;
        add(source, content);
        break;
      }
    }
    return entries.length > 0 ? { entries } : undefined;
  }

  /** The project's file, else the user's own. */
  async function readPrompt(projectPath: string | undefined, name: string) {
    const own = projectPath && join(projectPath, '.wexa', name);
    return (
      (own && (await textOf(readProjectFile(projectPath, own, MAX_SYSTEM_PROMPT_BYTES)))) ||
      (await textOf(readRegularFile(join(globalFolder, name), MAX_SYSTEM_PROMPT_BYTES)))
    );
  }

  return {
    globalInstructionPath: () => globalFile,
    loadInstructionChain,

    async loadCustomSystemPrompt(projectPath?: string): Promise<CustomSystemPrompt | undefined> {
      const replacement = await readPrompt(projectPath, 'SYSTEM.md');
      const appendix = await readPrompt(projectPath, 'APPEND_SYSTEM.md');
      if (!replacement && !appendix) return undefined;
      return { ...(replacement && { replacement }), ...(appendix && { appendix }) };
    },
  };
}
