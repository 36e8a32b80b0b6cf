import { dirname } from 'node:path';
import type { SidecarParams } from '#shared/sidecar';
import { trimmed } from '#shared/values';
import type { Conversation } from '../context/conversation.ts';
import { instructionText } from '../prompts/instructions.ts';
import type { HostCall } from '../protocol/host.ts';
import type { AgentTool } from './tool.ts';

/**
 * Hands an agent the instructions of a folder along with the first file that it touches there.
 * Those of the project itself it knows from the beginning. What stands in its conversation already
 * does not come again, until a summary has taken its place.
 */
export function withFolderInstructions(
  tools: readonly AgentTool[],
  { sessionId, projectPath, projectInstructions }: SidecarParams,
  conversation: Pick<Conversation, 'instructions' | 'entries'>,
  host: HostCall,
): AgentTool[] {
  if (!projectPath) return [...tools];
  const ofProject = new Set(projectInstructions?.entries.map(({ source }) => source));

  /** Also of a conversation that has come back from its transcript. */
  const wasRead = (text: string) =>
    conversation.entries.some((entry) => entry.role === 'tool' && entry.text.includes(text));

  const news = async (path: string, signal: AbortSignal): Promise<string[]> => {
    const { folders, sources } = conversation.instructions;
    const folder = dirname(path);
    if (folders.has(folder)) return [];
    folders.add(folder);
    const request = { sessionId, path };
    // A file is worth reading without them as well.
    const chain = await host('project.instructions.resolve', request, signal).catch(
      () => undefined,
    );
    const entries = (chain?.entries ?? []).filter(
      ({ source }) => !ofProject.has(source) && !sources.has(source),
    );
    for (const { source } of entries) sources.add(source);
    return entries.map(instructionText).filter((text) => !wasRead(text));
  };

  return tools.map((tool) =>
    tool.facts.opensFile
      ? {
          ...tool,
          async run(args, context) {
            const path = trimmed(args.path);
            const [outcome, instructions] = await Promise.all([
              tool.run(args, context),
              path ? news(path, context.signal) : [],
            ]);
            if (instructions.length === 0) return outcome;
            const text = [outcome.text, 'For files in this folder:', ...instructions].join('\n\n');
            return { ...outcome, text };
          },
        }
      : tool,
  );
}
