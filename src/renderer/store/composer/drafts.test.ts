/*
 * Checks how drafts pass between the home screen and sessions, and how files are written into a
 * text. Drafts, revisions and the counter for chip characters live in the modules and carry over
 * from one test to the next, so the order of the tests matters.
 */
import { expect, it } from 'vitest';
import {
  buildDraft,
  bumpDraftRevision,
  claimHomeDraft,
  deleteDraft,
  draftRevision,
  getDraft,
  HOME_DRAFT_KEY,
  pruneDrafts,
  releaseHomeDraftClaim,
  saveDraft,
  storeDraft,
} from './drafts.ts';
import {
  directoryToken,
  isAbsolutePath,
  isChipCharacter,
  makeFileReference,
  nextChipCharacter,
  stripImageTokens,
} from './references.ts';

it('hands the home screen’s draft to the session that is made of it, with what is typed late', () => {
  const file = makeFileReference('/p/a.ts', undefined);
  storeDraft(HOME_DRAFT_KEY, 'Do it', [file], '/p');
  claimHomeDraft('s');
  expect(getDraft(HOME_DRAFT_KEY)).toBeUndefined();
  expect(getDraft('s')).toEqual({
    text: 'Do it',
    fileReferences: [{ path: '/p/a.ts', name: 'a.ts', kind: 'file' }],
    workspacePath: '/p',
  });

  // Typed after the claim, this waits under the home key until the session that made the claim
  // releases it; a release by another changes nothing.
  storeDraft(HOME_DRAFT_KEY, 'and that', []);
  releaseHomeDraftClaim('another');
  expect(getDraft('s')?.text).toBe('Do it');
  releaseHomeDraftClaim('s');
  expect(getDraft('s')?.text).toBe('and that');

  // An empty home screen takes nothing away.
  storeDraft(HOME_DRAFT_KEY, '', []);
  claimHomeDraft('s');
  expect(getDraft('s')?.text).toBe('and that');
});

it('keeps where a draft was written, and no files of other sessions', () => {
  saveDraft('s', { text: 'a', fileReferences: [], workspacePath: '/p' });
  // Saved without a workspace path, the draft keeps the earlier one.
  saveDraft('s', { text: 'b', fileReferences: [] });
  expect(getDraft('s')).toMatchObject({ text: 'b', workspacePath: '/p' });
  const files = [makeFileReference('a', 'a'), makeFileReference('b', 'b', 's')];
  expect(buildDraft('', files, HOME_DRAFT_KEY).fileReferences).toMatchObject([{ path: 'a' }]);
});

it('gives every change a number of its own, and forgets with the session', () => {
  const first = draftRevision('s');
  expect(draftRevision('s')).toBe(first);
  expect(bumpDraftRevision('t')).not.toBe(bumpDraftRevision('s'));
  expect(draftRevision('s')).not.toBe(first);
  saveDraft('t', { text: 't', fileReferences: [] });
  // The argument names the sessions to keep, so the draft of `t` goes.
  pruneDrafts(['s']);
  expect(getDraft('t')).toBeUndefined();
  deleteDraft('s');
  expect(getDraft('s')).toBeUndefined();
});

it('has a character for every file in a text, and begins anew after the last', () => {
  // Holds only while nothing earlier in these tests has taken a character.
  expect(nextChipCharacter()).toBe('\ue001');
  const chips = Array.from({ length: 6399 }, nextChipCharacter);
  expect(chips.slice(-2)).toEqual(['\uf8ff', '\ue000']);
  expect(chips.every(isChipCharacter)).toBe(true);
  expect(['\uf900', 'ab', '', '\ue000\ue000'].some(isChipCharacter)).toBe(false);
});

it('takes pictures out of the text, and keeps the caret where it was', () => {
  const [image, file] = ['\ue001', '\ue002'];
  const references = [
    makeFileReference('a.PNG', undefined, '', { token: image }),
    makeFileReference('b.txt', undefined, '', { token: file }),
  ];
  // The picture stands at index 4, before the caret at 8, so the caret moves to 7 and still
  // follows "two". The picture's reference stays in the list without its token.
  const stripped = stripImageTokens(`one ${image}two ${file}`, references, 8);
  expect(stripped).toMatchObject({ text: `one two ${file}`, caret: 7 });
  expect(stripped.references.map(({ token }) => token)).toEqual([undefined, file]);
});

it.each([
  ['/work/docs/', '@/work/docs/'],
  ['C:\\My files\\', '@"C:\\My files/"'],
])('mentions the folder %s as %s', (path, token) => {
  // A space in the path calls for quotes, and a closing backslash becomes a slash while the others
  // stay.
  expect(directoryToken(path)).toBe(token);
  expect(isAbsolutePath(path)).toBe(true);
  expect(isAbsolutePath('docs/a')).toBe(false);
});
