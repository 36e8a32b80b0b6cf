/*
 * Asks gh for a folder's pull requests as JSON and reduces each entry to a summary. Failed runs
 * and unreadable answers both come back as an empty list with an error text, so a caller looks at
 * the error to tell them from a repository without pull requests.
 */
import { type ProgramOptions, type ProgramResult, runProgram } from '#main/core';
import { messageOf } from '#shared/errors';
import type { PullRequestList, PullRequestSummary } from '#shared/ipc';
import { record, stringOf } from '#shared/values';
import { gitEnvironment } from './run-git.ts';

const FIELDS = 'number,title,url,author,headRefName,baseRefName,updatedAt,isDraft';
const TIMEOUT_MS = 30_000;
const MAX_BYTES = 1024 * 1024;

function summaryOf(value: unknown): PullRequestSummary {
  const pull = record(value) ?? {};
  const author = record(pull.author);
  // A missing or empty value yields no pair, so its key is absent from the summary instead of
  // holding an empty text.
  const named = (['headRefName', 'baseRefName', 'updatedAt'] as const).flatMap((name) =>
    pull[name] ? [[name, String(pull[name])]] : [],
  );
  return {
    number: Number(pull.number),
    title: stringOf(pull.title),
    url: stringOf(pull.url),
    ...(author && { author: stringOf(author.login) }),
    ...Object.fromEntries(named),
    isDraft: Boolean(pull.isDraft),
  };
}

function complaintOf({ failure, isCut, stderr, stdout }: ProgramResult): string {
  if (failure === 'ENOENT') return 'The GitHub command line tool (gh) is not installed.';
  if (isCut) return 'The GitHub command line tool (gh) gave no answer in time.';
  // The first text that isn't blank wins: with an empty stderr and "no remotes " on stdout, the
  // answer is "no remotes".
  return stderr.trim() || stdout.trim() || failure || 'GH_FAILED';
}

/** The open pull requests of a folder's repository, as the user's own sign-in may see them. */
export async function listPullRequests(
  folder: string,
  run: (program: string, options: ProgramOptions) => Promise<ProgramResult> = runProgram,
): Promise<PullRequestList> {
  const result = await run('gh', {
    args: ['pr', 'list', '--limit', '30', '--json', FIELDS],
    cwd: folder,
    env: { ...gitEnvironment(), GH_PROMPT_DISABLED: '1', GH_NO_UPDATE_NOTIFIER: '1' },
    maxBytes: MAX_BYTES,
    timeoutMs: TIMEOUT_MS,
  });
  if (result.code !== 0) return { pulls: [], error: complaintOf(result) };
  try {
    // No output counts as an empty list. JSON of another shape, such as {}, throws below and ends
    // in the same catch as broken JSON.
    const list: unknown = JSON.parse(result.stdout.trim() || '[]');
    if (!Array.isArray(list)) throw new Error('gh answered no list');
    return { pulls: list.map(summaryOf) };
  } catch (error) {
    return { pulls: [], error: messageOf(error) };
  }
}
