import type { PullRequestSummary } from '#shared/ipc';
import { withoutEnd } from '#shared/values';

export const REVIEW_ALL =
  'List open pull requests and current branch status for this repository. Summarize what needs review.';

const MAX_TITLE_LENGTH = 72;

/**
 * A title for a prompt. A stranger has written it, and the agent would take it for the user's words:
 * only one short sentence is left, without the signs that would end it or begin a command.
 */
function tamed(title: string): string {
  const [sentence = ''] = title
    .replace(/[\p{C}\s]+/gu, ' ')
    .replace(/[`()[\]{}<>|$\\]/g, '')
    .trim()
    .split(/(?<=[.!?])\s|(?<=[。！？])/);
  const letters = [...withoutEnd(sentence, '.!?。！？')];
  return letters.length > MAX_TITLE_LENGTH
    ? `${letters.slice(0, MAX_TITLE_LENGTH).join('').trimEnd()}…`
    : letters.join('');
}

export function reviewOf({ number, title }: Pick<PullRequestSummary, 'number' | 'title'>): string {
  const name = tamed(title);
  return `Review pull request #${number}${name && ` (${name})`}. Summarize changes, risks, and suggested next steps.`;
}
