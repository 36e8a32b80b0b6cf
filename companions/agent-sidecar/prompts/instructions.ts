/*
 * Gives the instructions and the memory of a project as a list of zero to two blocks, which other
 * prompt builders spread into theirs, so a missing part leaves no empty heading.
 */
import type { InstructionChain, SidecarParams } from '#shared/sidecar';

export function instructionText({ source, content }: InstructionChain['entries'][number]): string {
  // Quoted as JSON, so that a quote or a line break in the source stays escaped.
  return `<instructions from=${JSON.stringify(source)}>\n${content.trim()}\n</instructions>`;
}

/** The prompt's part with the instructions of user and project, and the project's memory. */
export function instructionsPrompt({
  projectInstructions,
  projectMemory,
}: SidecarParams): string[] {
  const parts: string[] = [];
  const entries = projectInstructions?.entries ?? [];
  if (entries.length > 0) {
    parts.push(
      `# Instructions\nThe user and the project ask you to keep to these. The later ones know the place better; what the user says in the chat goes first.\n\n${entries.map(instructionText).join('\n\n')}`,
    );
  }
  const memory = projectMemory?.trim();
  if (memory) parts.push(`# What you remember of this project\n${memory}`);
  return parts;
}
