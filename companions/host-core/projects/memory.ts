import * as z from 'zod';
import type { ProjectMemory, ProjectMemoryEntry } from '#shared/host';

export const memoryEntries = z.array(
  z.object({
    id: z.string().trim().min(1),
    title: z.string().trim(),
    content: z.string().trim(),
  }),
);

export const emptyMemory = (): ProjectMemory => ({ content: '', entries: [] });

/** The entries that say something, and all of them as the one text that the agent reads. */
export function memoryFrom(given: readonly ProjectMemoryEntry[]): ProjectMemory {
  const entries = given.filter(({ content }) => content);
  const texts = entries.map(({ title, content }) => (title ? `${title}\n${content}` : content));
  return { content: texts.join('\n\n'), entries };
}
