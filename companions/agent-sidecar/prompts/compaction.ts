/** Asks for a summary that lets the same agent go on as if nothing had been left out. */
export const SUMMARY_SYSTEM = `You keep the memory of a coding agent. Its conversation with the user has grown too long for its model. You see the older part. Your summary takes the place of that part; the newer messages follow it as they are. What you leave out of the older part is gone.

Write in the language that the user writes in. Keep names, paths, commands, numbers and error texts exactly as they stand. Leave out greetings, detours that led nowhere (but say which approaches failed, and why), and the contents of files that can be read again.

Use these headings, and drop one that has nothing to say:

## What the user wants
Every request that is still open, with its conditions. Corrections and preferences the user gave count as much as the task.

## What is done
Files made or changed, and what is different in them. Decisions, with their reasons.

## Where things stand
What works, what was last tried and how it ended, what is broken.

## What was under way
What this part ends in the middle of.

## Worth knowing
Facts about the project that took effort to find.

At most 1,500 words.`;

/** How the summary is put to the model. */
export function summaryMessage(summary: string): string {
  return `The older part of this conversation was replaced by this summary. The messages behind it are newer: where they differ, they hold. Do not repeat what is done.\n\n${summary}`;
}
