import type { InstructionChain, SidecarParams } from '#shared/sidecar';

export function instructionText({ source, content }: InstructionChain['entries'][number]): string {
  return `<instructions from=${JSON.stringify(source)}>\n${content.trim()}\n</instructions>`;
}

/** What the user and the project want to be kept to, and what is remembered of the project. */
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
