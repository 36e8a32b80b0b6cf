/*
 * Checks how listPullRequests turns an answer of gh into summaries or an error text, with a runner
 * passed in so that gh itself never starts.
 */
import { expect, it } from 'vitest';
import { listPullRequests } from './pull-requests.ts';

/**
 * The case is spread last, so it names just what differs from a successful run without output.
 */
const answered = (result: object) =>
  listPullRequests('/', async () => ({ code: 0, stdout: '', stderr: '', isCut: false, ...result }));

it('lists what gh tells, with only what it knows', async () => {
  const list = [
    {
      number: 4,
      title: 'Fix',
      url: 'u',
      author: { login: 'ada' },
      headRefName: 'f',
      isDraft: true,
    },
    { number: 5, author: {} },
    { number: 6, baseRefName: '' },
  ];
  // Pull 5 has an author without a login and gets an empty one; pull 6 has no author and lacks the
  // key, as it does for its empty baseRefName.
  expect(await answered({ stdout: JSON.stringify(list) })).toEqual({
    pulls: [
      { number: 4, title: 'Fix', url: 'u', author: 'ada', headRefName: 'f', isDraft: true },
      { number: 5, title: '', url: '', author: '', isDraft: false },
      { number: 6, title: '', url: '', isDraft: false },
    ],
  });
  expect(await answered({})).toEqual({ pulls: [] });
});

it.each([
  [{ code: 1, failure: 'ENOENT' }, 'not installed'],
  [{ code: 1, isCut: true }, 'in time'],
  [{ code: 4, stderr: ' please run: gh auth login\n' }, /^please run: gh auth login$/],
  [{ code: 1, stdout: 'no remotes ' }, /^no remotes$/],
  [{ code: 1 }, 'GH_FAILED'],
  [{ stdout: '{}' }, 'no list'],
  [{ stdout: 'x' }, 'JSON'],
])('says why there is none after %j', async (result, error) => {
  const answer = await answered(result);
  expect(answer.pulls).toEqual([]);
  expect(answer.error).toMatch(error);
});
