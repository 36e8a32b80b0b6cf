/*
 * Moves drafts between the home screen and sessions and checks what is left on either side. The
 * tests share one store that isn't emptied between them, so each sets or deletes the keys it
 * relies on.
 */
import { expect, it } from 'vitest';
import {
  changeDraft,
  claimHomeDraft,
  deleteDraft,
  getDraft,
  HOME_DRAFT_KEY,
  isEmptyDraft,
  releaseHomeDraftClaim,
  rescueDraft,
} from './drafts.ts';

it('hands the home screen’s draft to the session that is made of it, with what is typed late', () => {
  const fileReferences = [{ path: '/p/a.ts', name: 'a.ts' }];
  changeDraft(HOME_DRAFT_KEY, { text: 'Do it', fileReferences, caret: 2, workspacePath: '/p' });
  claimHomeDraft('s');
  expect(isEmptyDraft(getDraft(HOME_DRAFT_KEY))).toBe(true);
  // The moved draft also holds a returnedAt of undefined, which toEqual passes over and
  // toStrictEqual would not.
  expect(getDraft('s')).toEqual({ text: 'Do it', fileReferences, caret: 2, workspacePath: '/p' });

  changeDraft(HOME_DRAFT_KEY, { text: 'and that' });
  // The claim belongs to 's', so a release for another session returns before it moves anything.
  releaseHomeDraftClaim('another');
  expect(getDraft('s').text).toBe('Do it');
  releaseHomeDraftClaim('s');
  // The late text takes the place of 'Do it' and is not appended to it.
  expect(getDraft('s').text).toBe('and that');

  // An empty home screen takes nothing away.
  changeDraft(HOME_DRAFT_KEY, { text: '' });
  claimHomeDraft('s');
  expect(getDraft('s').text).toBe('and that');
});

it('keeps what was written for a session that is gone, beside what the home screen has', () => {
  const [own, others] = [
    { path: '/p/a.ts', name: 'a.ts' },
    { path: '/p/b.ts', name: 'b.ts' },
  ];
  changeDraft('gone', { text: 'First', fileReferences: [own] });
  rescueDraft('gone');
  expect(getDraft(HOME_DRAFT_KEY)).toEqual({ text: 'First', fileReferences: [own] });
  changeDraft('gone', { text: 'Second', fileReferences: [others] });
  rescueDraft('gone');
  // The rescued text goes in front, joined by a line break, and its files come first too.
  expect(getDraft(HOME_DRAFT_KEY)).toMatchObject({
    text: 'Second\nFirst',
    fileReferences: [others, own],
  });
  expect(isEmptyDraft(getDraft('gone'))).toBe(true);
  deleteDraft(HOME_DRAFT_KEY);
});

it('leaves a draft the same object until it is changed', () => {
  changeDraft('s', { text: 'a' });
  const before = getDraft('s');
  changeDraft('t', { text: 't' });
  // Setting 't' merges one key into the store, so the object under 's' keeps its identity.
  expect(getDraft('s')).toBe(before);
  deleteDraft('t');
  expect(isEmptyDraft(getDraft('t'))).toBe(true);
  expect(getDraft('s')).toBe(before);
});
