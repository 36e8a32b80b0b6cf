import type { Backends } from '#main/core';
import type { Instructions } from '#main/prompts';
import type { HostClient } from '#shared/host';
import type { InstructionChain } from '#shared/sidecar';
import { trimmed } from '#shared/values';

/** The roots and instructions that a project's group adds to a prompt. */
interface ProjectGroupContext {
  roots: { path: string }[];
  instructions?: string;
  memory?: { content: string };
}

/** The instructions with those of the project's group, and its folders when it has several. */
function withGroupInstructions(
  chain: InstructionChain | undefined,
  projectPath: string,
  { roots, instructions }: ProjectGroupContext,
): InstructionChain | undefined {
  const [primary, ...additional] = roots;
  const guide = [
    `Primary root: ${primary?.path || projectPath}`,
    ...additional.map(({ path = '' }) => `Additional root: ${path}`),
    'Use an absolute path when reading or editing an additional root.',
  ].join('\n');
  const entries = [
    ...(additional.length > 0 ? [{ source: 'ChatGPT Project folders', content: guide }] : []),
    ...(trimmed(instructions)
      ? [{ source: 'ChatGPT Project instructions', content: trimmed(instructions) ?? '' }]
      : []),
  ];
  return entries.length > 0 ? { entries: [...(chain?.entries ?? []), ...entries] } : chain;
}

async function readMemory(host: HostClient, path: string): Promise<string | undefined> {
  const { memory } = await host.call('project.memory.get', { path });
  return trimmed(memory?.content);
}

/** The instructions and the memory of a project, with what its group adds. Never fails. */
export async function readProjectTexts(
  host: HostClient,
  path: string,
  chain: InstructionChain | undefined,
): Promise<{ projectInstructions?: InstructionChain; projectMemory?: string }> {
  try {
    const { context } = await host.call('project.group.context', { path });
    if (!context) {
      return { projectInstructions: chain, projectMemory: await readMemory(host, path) };
    }
    return {
      projectInstructions: withGroupInstructions(chain, path, context),
      projectMemory: trimmed(context.memory?.content),
    };
  } catch {
    const projectMemory = await readMemory(host, path).catch(() => undefined);
    return { projectInstructions: chain, projectMemory };
  }
}

/** Finds the same instructions as at the start of a turn, for a folder that the agent comes to later. */
export function createFolderInstructions({
  backends,
  instructions,
}: {
  backends: Backends;
  instructions: Pick<Instructions, 'loadInstructionChain'>;
}) {
  return async ({ path, projectPath }: { path: string; projectPath?: string }) => {
    const chain = await instructions.loadInstructionChain(projectPath, path);
    if (!projectPath) return chain;
    const answer = await backends
      .getHost()
      ?.call('project.group.context', { path: projectPath })
      .catch(() => undefined);
    return answer?.context ? withGroupInstructions(chain, projectPath, answer.context) : chain;
  };
}
