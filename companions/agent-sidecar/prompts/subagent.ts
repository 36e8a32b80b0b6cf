import type { SidecarParams, SubagentDefinition } from '#shared/sidecar';
import { instructionsPrompt } from './instructions.ts';
import { placePrompt } from './place.ts';

const RULES = `You work on one task for another agent. It sees only your last message, not your steps: make that message a report which stands by itself, with paths and line numbers where they matter. Nobody can answer questions; where the task leaves something open, choose sensibly and say so. Stay within the task.`;

export function subagentPrompt(params: SidecarParams, { prompt }: SubagentDefinition): string {
  return [prompt.trim(), RULES, ...instructionsPrompt(params), placePrompt(params)].join('\n\n');
}
