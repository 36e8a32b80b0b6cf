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
import type { ComposerFileReference } from './records.ts';

const file = (path: string, name: string, sessionId = ''): ComposerFileReference => ({
  id: path,
  sessionId,
  path,
  name,
  kind: 'file',
});

it('hands the home screen’s draft to the session that is made of it, with what is typed late', () => {
  const reference = file('/p/a.ts', 'a.ts');
  storeDraft(HOME_DRAFT_KEY, 'Do it', [reference], '/p');
  claimHomeDraft('s');
  expect(getDraft(HOME_DRAFT_KEY)).toBeUndefined();
  expect(getDraft('s')).toEqual({
    text: 'Do it',
    fileReferences: [{ path: '/p/a.ts', name: 'a.ts', kind: 'file' }],
    workspacePath: '/p',
  });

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
  saveDraft('s', { text: 'b', fileReferences: [] });
  expect(getDraft('s')).toMatchObject({ text: 'b', workspacePath: '/p' });
  const files = [file('a', 'a'), file('b', 'b', 's')];
  expect(buildDraft('', files, HOME_DRAFT_KEY).fileReferences).toMatchObject([{ path: 'a' }]);
});

it('gives every change a number of its own, and forgets with the session', () => {
  const first = draftRevision('s');
  expect(draftRevision('s')).toBe(first);
  expect(bumpDraftRevision('t')).not.toBe(bumpDraftRevision('s'));
  expect(draftRevision('s')).not.toBe(first);
  saveDraft('t', { text: 't', fileReferences: [] });
  pruneDrafts(['s']);
  expect(getDraft('t')).toBeUndefined();
  deleteDraft('s');
  expect(getDraft('s')).toBeUndefined();
});
