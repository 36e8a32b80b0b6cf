/*
 * Exercises the plain functions behind the composer: reading slash commands, ranking suggestions,
 * collecting answers, cycling modes and sorting out what is pasted or dropped. They are called
 * directly, with small objects standing in for files and transfers, so no component is rendered.
 * Time is a variable that the test moves, and localStorage is a global stub that is taken back
 * after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { ComposerCommand } from '#shared/composer';
import {
  dataTransferFiles,
  filesFromDataTransfer,
  isTextWithImagesPaste,
} from './attachments/transfer.ts';
import {
  createSuggestionSource,
  firstChoice,
  matchComposerCommands,
  pathSuggestions,
} from './completion/suggestions.ts';
import { loadPlanApprovalMode, nextMode } from './labels.ts';
import { askAnswersOf, initialAskAnswers, withAskChoice } from './sending/ask-answers.ts';
import { parseSlashCommand, slashCommandAction } from './sending/slash-commands.ts';

// The stub for localStorage is global and would otherwise stay in place for the tests after it.
afterEach(() => vi.unstubAllGlobals());

describe('a draft with a slash', () => {
  // The name runs from the slash to the first white space, a line break included. The body loses
  // the blanks at its ends but keeps its inner line breaks. A slash with nothing or a space right
  // behind it is no command.
  it.each([
    ['/review  src/a.ts ', { name: 'review', body: 'src/a.ts' }],
    ['/plan\nin two\nlines', { name: 'plan', body: 'in two\nlines' }],
    ['/', undefined],
    ['/ review', undefined],
    ['review', undefined],
  ])('%j is the command %j', (text, command) => {
    expect(parseSlashCommand(text)).toEqual(command);
  });

  // The id is spread in only when given, so the skill below has no such key at all.
  const command = (kind: ComposerCommand['kind'], id?: string): ComposerCommand => ({
    name: 'x',
    title: 'X',
    kind,
    ...(id && { id }),
  });

  it.each([
    ['carries a command out', command('builtin', 'new'), 'dispatch'],
    ['is a prompt for a template', command('template', 'id'), 'prompt'],
    ['is a prompt for a skill', command('skill'), 'prompt'],
  ] as const)('%s', (_, resolved, action) => {
    const parsed = { name: 'x', body: 'more' };
    const taken = slashCommandAction(parsed, { status: 'resolved', command: resolved });
    // The body is compared for "dispatch" alone. For a prompt, toMatchObject looks at the action
    // and ignores whatever else the result carries.
    expect(taken).toMatchObject({ action, ...(action === 'dispatch' && { body: 'more' }) });
    expect(slashCommandAction(parsed, { status: 'unknown' })).toEqual({ action: 'prompt' });
  });

  // "unavailable" is not "unknown": an unknown name goes out as an ordinary prompt, while a failed
  // lookup blocks the sending and hands its error on.
  it('waits where nobody knows what it means', () => {
    const error = new Error('Offline');
    const action = slashCommandAction({ name: 'x', body: '' }, { status: 'unavailable', error });
    expect(action).toEqual({ action: 'blocked', error });
  });
});

describe('suggestions', () => {
  it('name the best fifty paths, folders first', () => {
    const files = Array.from({ length: 60 }, (_, index) => ({
      path: `src/file-${index}.ts`,
      kind: 'file' as const,
    }));
    // The folder is put last among 61 entries, so it must be ranked before the list is cut to
    // fifty, or it would be lost.
    const entries = [...files, { path: 'src/file', kind: 'dir' as const }];
    const suggested = pathSuggestions(entries, 'file');
    expect(suggested).toHaveLength(50);
    expect(suggested[0]?.entry.path).toBe('src/file');
  });

  it('name commands by group, the best of each first, and skills alone within a text', () => {
    const commands: ComposerCommand[] = [
      { name: 'draw', kind: 'skill', title: 'Pictures' },
      { name: 'planning', kind: 'builtin', title: 'x' },
      { name: 'new', kind: 'builtin', title: 'Plan anew' },
      { name: 'plan', kind: 'builtin', title: 'x' },
      { name: 'plan-week', kind: 'template', title: 'x' },
      { name: 'sketch', kind: 'skill', title: 'Plans' },
    ];
    const names = (query: string, skillsOnly = false) =>
      matchComposerCommands(commands, query, { skillsOnly }).map(({ command }) => command.name);
    // Templates come first, then built-in commands, then skills. Among the built-in ones the exact
    // name "plan" leads, "planning" begins with the query, and "new" matches by its title "Plan
    // anew". "draw" drops out, as neither its name nor "Pictures" fits.
    expect(names('plan')).toEqual(['plan-week', 'plan', 'planning', 'new', 'sketch']);
    // Whoever writes a whole name means that one.
    const called = (query: string) => firstChoice(matchComposerCommands(commands, query), query);
    // The result is an index into the matches. "plan" stands second, behind "plan-week", so its
    // whole name gives 1. Case does not matter for "PLANNING", and "pl" is no whole name, so the
    // first entry stays chosen.
    expect([called('plan'), called('PLANNING'), called('pl')]).toEqual([1, 0, 0]);
    // An empty query lists both skills. "plan" leaves "sketch", found by its title, and "sh" finds
    // nothing: both letters occur in "sketch", but not side by side.
    expect(names('', true)).toEqual(['draw', 'sketch']);
    expect(names('plan', true)).toEqual(['sketch']);
    // A slash within a text, as in "look in /sh".
    expect(names('sh', true)).toEqual([]);
  });

  it('are asked for again after ten seconds, and for another project', async () => {
    let time = 0;
    // Each read answers with the time at which it ran, so the returned number tells whether a list
    // is fresh or kept.
    const read = vi.fn(async () => time);
    const source = createSuggestionSource(read, () => time);
    await Promise.all([source('/a'), source('/a')]);
    read.mockClear();
    time = 9_999;
    // After 9,999 ms the list of /a is still under ten seconds old, so the 0 from the first read
    // comes back. /b has no list yet and is read now.
    expect(await source('/a')).toBe(0);
    expect(await source('/b')).toBe(9_999);
    // The list of /b is now 20,000 - 9,999 = 10,001 ms old, just past the limit, and is read
    // again.
    time = 20_000;
    expect(await source('/b')).toBe(20_000);
    // A failed read reaches its caller as a rejection, and /b can still be asked for afterwards.
    read.mockRejectedValueOnce(new Error('Offline'));
    await expect(source('/c')).rejects.toThrow('Offline');
    expect(await source('/b')).toBe(20_000);
  });
});

describe('the answer to a question', () => {
  // Plays a row of clicks on one question and returns what would be sent: a list of values, or
  // null for no answer. A choice in double quotes is typed text and is written straight into
  // customText, because typing selects nothing.
  const choose = (multiSelect: boolean, ...choices: string[]) => {
    const question = { question: '?', options: ['a', 'b'], multiSelect };
    let [answer] = initialAskAnswers([question]);
    for (const choice of choices) {
      if (!answer) break;
      const typed = /^"(.*)"$/.exec(choice)?.[1];
      if (typed === undefined) answer = withAskChoice(answer, choice, question);
      else answer.customText = typed;
    }
    return answer && askAnswersOf([answer])[0];
  };
  const own = '__asktool_custom__';

  // A single choice replaces the one before, and an option taken after own words drops them. With
  // several allowed, values keep the order of the clicks, own words go last, and a second click
  // takes an option back. The calls to choose run while this table is built, before any of its
  // cases.
  it.each([
    ['one option', choose(false, 'a', 'b'), ['b']],
    ['own words alone', choose(false, 'a', own, '" c "'), ['c']],
    ['an option after own words', choose(false, own, '"c"', 'a'), ['a']],
    ['several, own words last', choose(true, 'b', own, '"c"', 'a'), ['b', 'a', 'c']],
    ['none, when all are taken back', choose(true, 'a', 'a'), null],
    ['none, for blank words', choose(false, own, '" "'), null],
  ])('is %s', (_, answer, expected) => {
    expect(answer).toEqual(expected);
  });
});

it('goes through the modes in a circle', () => {
  expect(['agent', 'plan', 'goal'].map((mode) => nextMode(mode as never))).toEqual([
    'plan',
    'goal',
    'agent',
  ]);
});

// "auto" is the one stored value here that is kept. Another word, or nothing stored, falls back to
// "ask".
it.each([
  ['auto', 'auto'],
  ['inherit', 'ask'],
  [undefined, 'ask'],
])('carries plans out as chosen last: %s means %s', (stored, mode) => {
  vi.stubGlobal('localStorage', { getItem: () => stored });
  expect(loadPlanApprovalMode()).toBe(mode);
});

describe('what is pasted', () => {
  const file = (type: string) => ({ type }) as File;

  it('is text alone when pictures come with it that are no files', () => {
    // Text wins when it is more than blanks, the files are pictures and no path is found for them.
    // Each of the three later cases breaks one of these conditions.
    const pictures = [file('image/png')];
    expect(isTextWithImagesPaste('text', pictures, () => null)).toBe(true);
    expect(isTextWithImagesPaste('text', pictures, () => '/a.png')).toBe(false);
    expect(isTextWithImagesPaste('text', [file('text/csv')], () => null)).toBe(false);
    expect(isTextWithImagesPaste(' ', pictures, () => null)).toBe(false);
  });

  it('may tell its files only one by one', () => {
    const one = file('image/png');
    // With `files` empty, the items are gone through instead, and the one of kind "string" is left
    // out.
    const items = [
      { kind: 'string', getAsFile: () => null },
      { kind: 'file', getAsFile: () => one },
    ];
    expect(dataTransferFiles({ files: [], items })).toEqual([one]);
  });

  it('has every dropped thing once, and folders that have a place', () => {
    const [notes, folder, lost] = [file('text/plain'), file(''), file('application/x-directory')];
    const dropped = (one: File, isDirectory = false) => ({
      kind: 'file',
      getAsFile: () => one,
      webkitGetAsEntry: () => ({ isDirectory }),
    });
    // `notes` is dropped twice but comes out once. `lost` has a directory's type and no path in
    // the map, so nothing could be done with it and it is left out.
    const items = [dropped(notes), dropped(folder, true), dropped(lost), dropped(notes)];
    const paths = new Map([
      [notes, '/a/notes.txt'],
      [folder, '/a'],
    ]);
    const transfer = { items, files: [] } as unknown as DataTransfer;
    expect(filesFromDataTransfer(transfer, (one) => paths.get(one) ?? null)).toEqual([
      { file: notes, path: '/a/notes.txt', isDirectory: false },
      { file: folder, path: '/a', isDirectory: true },
    ]);
  });
});
