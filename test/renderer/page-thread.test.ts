/*
 * Drives a conversation view in a real browser and checks where it scrolls, what it keeps in place
 * and what it draws. One browser is opened for all checks and reloaded before each. A check fills
 * a conversation with show, waits until it has settled, feeds agent events to session "s" with
 * tell, and then measures pixels on screen. Layout follows events with a delay, so most results
 * are polled for, and a position is taken as a reference only once the view is still; otherwise a
 * movement under way would be counted as a fault.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { AgentEvent, TranscriptMessage } from '#shared/chat';
import type { ThreadPage } from '#test/page-thread';
import { openThread, type ThreadBrowser } from '#test/thread';

/** In the page. */
declare const thread: ThreadPage;

let browser: ThreadBrowser;
beforeAll(async () => {
  browser = await openThread();
});
afterAll(() => browser.close());
beforeEach(() => browser.reload());

type Messages = Partial<TranscriptMessage>[];

/**
 * Without messages it turns back to a conversation that was shown before, as it was left.
 */
const show = (id: string, messages?: Messages) =>
  browser.page.evaluate((name, list) => thread.show(name, list), id, messages);
const tell = (...events: AgentEvent[]) =>
  browser.page.evaluate((list) => {
    // All events of one call arrive in a single run of script, so no frame is drawn between them.
    // Use separate calls where the view should react in between.
    for (const event of list) thread.tell('s', event);
  }, events);

/** Prompts and answers; the number of lines differs. */
const exchanges = (count: number): Messages =>
  Array.from({ length: count }, (_, index) => [
    { role: 'user', content: `Question ${index}` } as const,
    { content: `Answer ${index}\n\n${'Some more words. '.repeat(10 + (index % 7) * 12)}` },
  ]).flat();

/**
 * Every update has the same id and carries the whole text so far, so a longer reply replaces the
 * shorter one and does not add to it.
 */
const reply = (content: string): AgentEvent => ({
  type: 'message_update',
  message: { id: 'reply', role: 'assistant', content, createdAt: '', status: 'streaming' },
});

/** Pixels below what is in view. */
const rest = () =>
  browser.page.$eval('[data-visible="true"] .thread-scroll', (list) =>
    Math.round(list.scrollHeight - list.scrollTop - list.clientHeight),
  );
const frames = () =>
  browser.page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
const isSettled = async () => {
  // Rows must come first: on a page still empty there is neither veil nor spacer, and the wait
  // below could end too early.
  await browser.page.waitForSelector('.message-row');
  const unsettled = '.settle-veil, .thread-spacer';
  await vi.waitFor(async () => expect(await browser.page.$(unsettled)).toBeNull());
};

/** The place of a text on screen. */
const topOf = (text: string) =>
  browser.page.evaluate((searched) => {
    const found = [...document.querySelectorAll('.user-text, .message-row p, .process-header')];
    // The first match in the document wins, and a beginning is enough: "Question 1" would also fit
    // "Question 10".
    const row = found.find(({ textContent }) => textContent?.startsWith(searched));
    // A missing text gives NaN, which is greater than nothing, so a poll for "greater than 0" goes
    // on until the text is there.
    return Math.round(row?.getBoundingClientRect().top ?? Number.NaN);
  }, text);

/** The conversation has been in its place for some frames, and nothing in it is on its way. */
const isStill = () =>
  browser.page.evaluate(
    () =>
      new Promise<void>((still) => {
        let last = '';
        let frames = 0;
        // Endless animations, such as those that show work in progress, have no finite end and are
        // passed over; waiting for them would never finish.
        const moves = ({ playState, effect }: Animation) =>
          playState === 'running' && Number.isFinite(effect?.getComputedTiming().endTime);
        const look = () => {
          const list = document.querySelector('[data-visible="true"] .thread-scroll');
          const place = `${list?.scrollTop} of ${list?.scrollHeight}`;
          // Any change of position or height, or any finite animation, sets the count back to 0.
          // The first look always does, so stillness takes at least 21 looks in a row.
          frames = place === last && !document.getAnimations().some(moves) ? frames + 1 : 0;
          last = place;
          if (frames < 20) requestAnimationFrame(look);
          else still();
        };
        look();
      }),
  );

const wheel = async (deltaY: number) => {
  // The distance is read before the wheel turns, since the wait below ends only once it has
  // changed. A wheel that moves nothing therefore fails here.
  const before = await rest();
  // The wheel acts on what is under the pointer, so the pointer has to be over the conversation
  // first.
  await browser.page.mouse.move(600, 400);
  await browser.page.mouse.wheel({ deltaY });
  await vi.waitFor(async () => expect(await rest()).not.toBe(before));
  await isStill();
};

it('follows a reply until the reader scrolls away, and again once they are back', async () => {
  await show('s', exchanges(8));
  await isSettled();
  await tell({ type: 'agent_start' }, reply('A line.\n\n'.repeat(5)));
  await tell(reply('A line.\n\n'.repeat(40)));
  await vi.waitFor(async () => expect(await rest()).toBe(0));
  // A small turn is enough to stop the following: 30 pixels up must leave more than 10 below the
  // view.
  await wheel(-30);
  const left = await rest();
  expect(left).toBeGreaterThan(10);
  await tell(reply('A line.\n\n'.repeat(80)));
  // Forty more paragraphs must all pile up below the view. Were the reply still followed, this
  // distance would return to 0.
  await vi.waitFor(async () => expect(await rest()).toBeGreaterThan(left + 400));
  await browser.page.locator('.jump-latest-btn').click();
  await vi.waitFor(async () => expect(await rest()).toBe(0));
  await vi.waitFor(async () => expect(await browser.page.$('.jump-latest-btn')).toBeNull());
});

it('says that the agent works when a reply brings no more words, as with a long call', async () => {
  await show('s', exchanges(1));
  await isSettled();
  await tell({ type: 'agent_start' });
  const isHidden = () =>
    browser.page.$eval('.working-indicator', (line) => getComputedStyle(line).clipPath !== 'none');
  let words = 'I write the file.';
  await vi.waitFor(async () => {
    // Each try sends a longer text, so words keep coming for as long as this polls. Once it ends
    // nothing more is sent, and the silence must bring the line back.
    await tell(reply(words));
    words += ' And on.';
    expect(await isHidden()).toBe(true);
  });
  await vi.waitFor(async () => expect(await isHidden()).toBe(false));
});

it('stays where text is selected at the end of a reply', async () => {
  await show('s', exchanges(8));
  await isSettled();
  await tell({ type: 'agent_start' }, reply(`Selected.\n\n${'A line.\n\n'.repeat(5)}`));
  await vi.waitFor(async () => expect(await topOf('Selected.')).toBeGreaterThan(0));
  await isStill();
  // The place is taken once the view is still, because it is compared exactly below and also aims
  // the mouse.
  const top = await topOf('Selected.');
  await browser.page.mouse.move(300, top + 10);
  await browser.page.mouse.down();
  // The button stays down while the reply grows, so the selection is still being made when the
  // view would otherwise follow. It is let go only after the measuring.
  await browser.page.mouse.move(500, top + 60);
  await tell(reply(`Selected.\n\n${'A line.\n\n'.repeat(60)}`));
  await vi.waitFor(async () => expect(await rest()).toBeGreaterThan(400));
  expect(await topOf('Selected.')).toBe(top);
  await browser.page.mouse.up();
});

it('stays at the message that the outline has led to while a reply goes on', async () => {
  await show('s', exchanges(8));
  await isSettled();
  await tell({ type: 'agent_start' }, reply('A line.\n\n'.repeat(5)));
  await browser.page.locator('.minimap-marker.user').click();
  await vi.waitFor(async () => expect(await topOf('Question 0')).toBeGreaterThan(0));
  await isStill();
  // The distance is measured after the jump has ended, so that the growth below comes from the
  // reply alone.
  const left = await rest();
  await tell(reply('A line.\n\n'.repeat(40)));
  await vi.waitFor(async () => expect(await rest()).toBeGreaterThan(left + 400));
  await isStill();
  expect(await topOf('Question 0')).toBeGreaterThan(0);
});

it('keeps an answer as it is drawn when the conversation goes on', async () => {
  await show('s', exchanges(2));
  await isSettled();
  await browser.page.evaluate(() => {
    const answers = [...document.querySelectorAll<HTMLElement>('.assistant-turn')];
    // The mark sits on the elements themselves and not in any data. An answer that was built anew
    // would come without it.
    for (const answer of answers) answer.dataset.drawn = 'before';
  });
  const next: TranscriptMessage = {
    id: 'next',
    role: 'user',
    content: 'And then?',
    createdAt: '',
    status: 'complete',
  };
  await tell({ type: 'message_start', message: next }, { type: 'agent_start' }, reply('Then.'));
  await vi.waitFor(async () => expect(await topOf('Then.')).toBeGreaterThan(0));
  // Two exchanges have two answers, and both must still be marked; the new answer was never marked
  // and does not count.
  expect(await browser.page.$$eval('[data-drawn]', (answers) => answers.length)).toBe(2);
});

it('goes on following when a question that was answered makes the page shorter', async () => {
  await show('s', exchanges(8));
  await isSettled();
  const call = { toolCallId: 'call', toolName: 'Bash', args: { command: 'ls' } };
  const request = {
    requestId: 'r',
    sessionId: 's',
    ...call,
    argsPreview: call.args,
    reason: '',
    risk: 'low',
  };
  await tell({ type: 'agent_start' }, { type: 'tool_start', ...call }, {
    type: 'tool_permission_request',
    request,
  } as AgentEvent);
  // The view has to be at the end before the question goes, as the check is about following that
  // must not break off.
  await vi.waitFor(async () => expect(await rest()).toBe(0));
  await browser.page.locator('.permission-card .btn-primary').click();
  await tell({ type: 'tool_end', toolCallId: 'call', result: 'done', isError: false });
  // Only when the card is gone has the page become shorter. The browser may then move the scroll
  // position by itself, which must not pass for a reader scrolling away.
  await vi.waitFor(async () => expect(await browser.page.$('.permission-card')).toBeNull());
  await tell(reply('A line.\n\n'.repeat(40)));
  await vi.waitFor(async () => expect(await rest()).toBe(0));
});

it('leaves a row where it is when it opens, at the end of the conversation too', async () => {
  const call = { role: 'tool', toolName: 'Bash', toolStatus: 'success' } as const;
  const steps = Array.from({ length: 30 }, (_, index) => ({
    ...call,
    toolCallId: `call-${index}`,
    toolArgs: { command: `step ${index}` },
    toolResult: 'done',
  }));
  await show('s', [...exchanges(6), { role: 'user', content: 'Go' }, ...steps, { content: 'Ok.' }]);
  await isSettled();
  // The thirty steps are folded under this header, and the position before the click is what the
  // header must keep.
  const top = await topOf('Processed');
  await browser.page.locator('.process-header').click();
  // Something below the view shows both that the steps have opened and that the view did not run
  // after the new end.
  await vi.waitFor(async () => expect(await rest()).toBeGreaterThan(0));
  expect(Math.abs((await topOf('Processed')) - top)).toBeLessThan(2);
});

it('keeps what stands below the steps of a turn below them while they fold', async () => {
  await show('s', exchanges(8));
  await isSettled();
  const step = (id: string) =>
    [
      { type: 'tool_start', toolCallId: id, toolName: 'Bash', args: { command: `npm run ${id}` } },
      { type: 'tool_end', toolCallId: id, result: 'done', isError: false },
    ] as AgentEvent[];
  const last = reply('All of this is looked at before a plan is made.');
  await tell({ type: 'agent_start' }, last, ...step('one'), ...step('two'), ...step('three'));
  await vi.waitFor(async () => expect(await browser.page.$('.process-body')).not.toBeNull());
  // The watch starts before the turn ends, so the first frames of the folding are caught too. The
  // list is put on globalThis, where later calls can read it.
  await browser.page.evaluate(() => {
    const distances: number[] = [];
    Object.assign(globalThis, { distances });
    const look = () => {
      const turn = [...document.querySelectorAll('.assistant-turn')].at(-1);
      const top = (part: string) => turn?.querySelector(part)?.getBoundingClientRect().top;
      const footer = top('.turn-footer');
      // A frame without a footer is skipped, as there is nothing yet that could overlap.
      if (footer !== undefined) distances.push(footer - (top('.process-header') ?? 0));
      requestAnimationFrame(look);
    };
    look();
  });
  await tell({ type: 'agent_end' } as AgentEvent);
  const distances = () => browser.page.evaluate('distances') as Promise<number[]>;
  await vi.waitFor(async () => expect((await distances()).length).toBeGreaterThan(5));
  // The smallest distance decides: a single frame with the footer at or above the header is a
  // failure, even if the end state is right.
  expect(Math.min(...(await distances()))).toBeGreaterThan(0);
});

it('brings the text above a step down calmly when the step closes for the next one', async () => {
  await show('s', exchanges(8));
  await isSettled();
  const start = (id: string) =>
    ({ type: 'tool_start', toolCallId: id, toolName: 'Bash', args: { command: id } }) as AgentEvent;
  const end = (id: string, stdout: string) =>
    ({ type: 'tool_end', toolCallId: id, result: { stdout }, isError: false }) as AgentEvent;
  await tell({ type: 'agent_start' }, start('one'), end('one', 'done'), start('two'));
  // Nine lines of output make the second step tall, so that closing it for the third moves the
  // text above by a distance that can be measured.
  await tell(end('two', 'A line.\n'.repeat(9)));
  await vi.waitFor(async () => expect(await rest()).toBe(0));
  await isStill();
  const before = await topOf('Processing');
  // Slowly, so that a busy machine draws some frames on the way.
  const motion = await browser.page.createCDPSession();
  await motion.send('Animation.enable');
  // At a tenth of the speed a movement of 200 ms would take 2 seconds. The setting belongs to this
  // debugging session, which is detached when the movement is over.
  await motion.send('Animation.setPlaybackRate', { playbackRate: 0.1 });
  await browser.page.evaluate(() => {
    const places: number[] = [];
    Object.assign(globalThis, { places });
    const look = () => {
      places.push(document.querySelector('.process-header')?.getBoundingClientRect().top ?? 0);
      requestAnimationFrame(look);
    };
    look();
  });
  await tell(start('three'));
  const places = await vi.waitFor(async () => {
    // The record is complete only after the movement has ended, and its last entry is then the
    // final place.
    await isStill();
    const seen = (await browser.page.evaluate('places')) as number[];
    expect(seen.at(-1)).toBeGreaterThan(before + 40);
    return seen;
  });
  await motion.detach();
  // Counts the frames that are clearly on the way. From 100 to 150, only places between 102 and
  // 148 count, so a jump gives none and a slide gives several.
  const between = places.filter((place) => place > before + 2 && place < (places.at(-1) ?? 0) - 2);
  expect(between.length).toBeGreaterThan(2);
  expect(await rest()).toBe(0);
});

it('keeps an answer in view that a failure has cut short', async () => {
  const error = { code: 'AGENT_SIDECAR_CRASHED', message: 'It ended.', retriable: true };
  // The last text before the failure is the answer and stays in view, though it was aborted. The
  // text before the tool call is a step on the way and is folded.
  await show('s', [
    { role: 'user', content: 'Do it.' },
    { content: 'I look.' },
    { role: 'tool', toolName: 'Read', toolStatus: 'success' },
    { content: 'The first half', status: 'aborted' },
    { status: 'error', error },
  ]);
  await browser.page.waitForSelector('.message-error');
  const texts = await browser.page.$$eval('.assistant-turn p', (all) =>
    all.map(({ textContent }) => textContent),
  );
  expect(texts).toContain('The first half');
  expect(texts).not.toContain('I look.');
});

it('offers to continue only what is the latest task', async () => {
  const error = { code: 'AGENT_SIDECAR_CRASHED', message: 'It ended.', retriable: true };
  const failed: Messages = [
    { role: 'user', content: 'Do it.' },
    { status: 'error', error },
  ];
  // The same failed task stands there twice, so its place in the conversation is all that can
  // decide which one offers to continue.
  await show('s', [...failed, ...failed]);
  await browser.page.waitForSelector('.message-error');
  const offers = await browser.page.$$eval('.message-error', (all) =>
    all.map(({ textContent }) => textContent?.includes('Continue')),
  );
  expect(offers).toEqual([false, true]);
});

/** The result of a call that has changed a file. */
const change = (path: string, state = 'active'): Messages[number] => ({
  role: 'tool',
  toolName: 'Edit',
  toolStatus: 'success',
  toolResult: {
    details: {
      root: 'workspace',
      review: {
        version: 1,
        snapshotId: path,
        messageId: path,
        path,
        operation: 'edit',
        state,
        status: 'modified',
        additions: 2,
        deletions: 1,
        hunks: [],
        reversible: true,
      },
    },
  },
});

it('names the files that a finished turn has changed', async () => {
  // Covers what the sum must handle: one file changed twice, a change that was rolled back, and a
  // change made inside a task that another call started.
  const edits = [
    ...[change('a.ts'), change('src/b.ts'), change('a.ts'), change('c.ts', 'rolledBack')],
    { role: 'tool', toolName: 'Task', toolCallId: 'task', toolStatus: 'success' } as const,
    { ...change('d.ts'), parentToolCallId: 'task' },
  ];
  await show('s', [{ role: 'user', content: 'Do it.' }, ...edits, { content: 'Done.' }]);
  await browser.page.waitForSelector('.turn-changes');
  const files = await browser.page.$$eval('.turn-changes li', (rows) =>
    rows.map((row) =>
      ['.file-path', '.diff-counts'].map((part) => row.querySelector(part)?.textContent).join(' '),
    ),
  );
  // Each change counts +2 and −1, so two of them give a.ts +4−2. The file that was rolled back is
  // missing, and the one from the inner task is listed like the others.
  expect(files).toEqual(['a.ts +4−2', 'src/b.ts +2−1', 'd.ts +2−1']);
});

it('tells changed files of one name apart, however narrow the window is', async () => {
  const path = 'packages/application/src/renderer/components/buttons/primary.tsx';
  await show('s', [{ role: 'user', content: 'Do it.' }, change(path), { content: 'Done.' }]);
  await browser.page.waitForSelector('.turn-changes .file-path');
  const cut = await browser.page.$eval('.turn-changes .file-path', (shown) => {
    const [folder, name] = [...shown.children] as HTMLElement[];
    if (!(folder && name)) return 'it has no folder';
    const widthOf = (element: Element) => {
      // A range gives the width of the text itself, which can be greater than the box that cuts it
      // off.
      const text = document.createRange();
      text.selectNodeContents(element);
      return text.getBoundingClientRect().width;
    };
    // Faults are gathered as text, so a failure names the widths at which it happens.
    const faults: string[] = [];
    // Half-pixel steps go through 960 widths, because rounding can cut a name at one width and
    // leave it whole at the next.
    for (let width = 120; width < 600; width += 0.5) {
      (shown as HTMLElement).style.width = `${width}px`;
      // The hundredth part of a pixel is enough for "…".
      if (widthOf(name) > name.getBoundingClientRect().width) faults.push(`name at ${width}`);
      const end = folder.firstElementChild?.getBoundingClientRect().right ?? 0;
      // The folder may be shortened, but what is drawn of it must end inside its box, with one
      // pixel to spare for rounding.
      if (end > folder.getBoundingClientRect().right + 1) faults.push(`folder at ${width}`);
    }
    return faults.join(', ');
  });
  expect(cut).toBe('');
});

it('covers no word of a prompt that was rewritten', async () => {
  // Many letters here reach below the line, and the text is long enough to wrap, so a bar that
  // sits too high would touch them.
  const content = 'Why, gaily jumping puppies! '.repeat(12);
  await show('s', [
    { role: 'user', content, revisionCount: 2, activeRevision: 2 },
    { content: 'So.' },
  ]);
  const bar = '.message-actions:has(.revisions)';
  await browser.page.waitForSelector(bar);
  const [top, end] = await browser.page.$eval(bar, (actions) => {
    const text = document.createRange();
    text.selectNodeContents(actions.parentElement?.querySelector('.user-text') ?? actions);
    return [actions.getBoundingClientRect().top, text.getBoundingClientRect().bottom] as const;
  });
  // The bar must begin where the text ends or further down; sharing the edge is allowed.
  expect(top).toBeGreaterThanOrEqual(end);
});

it('rests while a command runs', async () => {
  await show('s', exchanges(2));
  await isSettled();
  await tell({ type: 'agent_start' }, {
    type: 'tool_start',
    toolCallId: 'call',
    toolName: 'Bash',
    args: { command: 'make' },
  } as AgentEvent);
  await browser.page.waitForSelector('.lit-rule.is-on');
  // What happens at the start of the command has to be over, or it would be counted as well. The
  // endless movement of the rule does not hold up this wait.
  await isStill();
  const passes = async () => (await browser.page.metrics()).RecalcStyleCount ?? 0;
  const before = await passes();
  await new Promise((later) => setTimeout(later, 1000));
  // Whatever moves there is left to the compositor; otherwise there would be one for each frame.
  expect((await passes()) - before).toBeLessThan(20);
});

it('shows that a command still runs when its user has said something more', async () => {
  await show('s', exchanges(1));
  await isSettled();
  const call = { toolCallId: 'call', toolName: 'Bash' };
  const said = { id: 'said', role: 'user', content: 'Mind the tides', createdAt: '' } as const;
  await tell(
    { type: 'agent_start' },
    { type: 'tool_start', ...call, args: { command: 'make' } } as AgentEvent,
    { type: 'message_end', message: { ...said, status: 'complete', steering: true } },
  );
  await browser.page.waitForSelector('.user-text ::-p-text(Mind the tides)');
  await browser.page.waitForSelector('.lit-rule.is-on');
  await tell({ type: 'tool_end', ...call, result: 'done', isError: false } as AgentEvent);
  // Waits until the rule is gone or invisible; without this a rule that is simply always on would
  // pass.
  await browser.page.waitForSelector('.lit-rule', { hidden: true });
});

it('keeps a prompt in its place when an earlier version of it is shown', async () => {
  const again = { role: 'user', content: 'Asked again', revisionCount: 2 } as const;
  await show('s', [...exchanges(9), again, { content: 'In short.' }]);
  // The same prompt stands near the end of one conversation and at the very start of the other, so
  // equal scroll positions would not put it in the same place.
  await show('earlier', exchanges(20).with(0, { ...again, activeRevision: 1 }));
  await show('s');
  await isSettled();
  await isStill();
  const before = await topOf('Asked again');
  await browser.page.click('[data-visible="true"] .revisions .is-back');
  // This question exists only in the other conversation, so finding it in the visible one proves
  // that the switch has happened.
  await browser.page.waitForSelector('[data-visible="true"] ::-p-text(Question 19)');
  await isStill();
  expect(await topOf('Asked again')).toBe(before);
});

it('brings older messages without a jump', async () => {
  await show('s', exchanges(300));
  await isSettled();
  const shown = () => browser.page.$$eval('.message-row', ({ length }) => length);
  const atFirst = await shown();
  // 300 exchanges are 600 messages, of which fewer than 70 rows may be drawn at first.
  expect(atFirst).toBeLessThan(70);
  // Up to the oldest that is drawn, and on into what must be read first.
  for (const more of [1, 2, 3]) {
    const count = await shown();
    await browser.page.$eval('.thread-scroll', (list) => {
      // Setting scrollTop alone sends no wheel event, so one is sent first to stand for a reader
      // who scrolls.
      list.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
      list.scrollTop = 60;
    });
    // A prompt in view is noted before older rows come in above it. It must be found at the same
    // height afterwards, whatever was added.
    const [text, top] = await browser.page.evaluate(() => {
      const row = [...document.querySelectorAll('.user-text')].find(
        (one) => one.getBoundingClientRect().top > 100,
      );
      return [row?.textContent ?? '', Math.round(row?.getBoundingClientRect().top ?? 0)] as const;
    });
    await vi.waitFor(async () => expect(await shown(), `step ${more}`).toBeGreaterThan(count));
    // Rows that were just added may still be placed in the next frame, so the height is measured
    // only after that.
    await frames();
    expect(Math.abs((await topOf(text)) - top), text).toBeLessThan(3);
  }
});

it('shows each conversation where it was left', async () => {
  await show('s', exchanges(20));
  await isSettled();
  await wheel(-700);
  // From the top: the turn that begins meanwhile adds its line at the end.
  const above = () =>
    browser.page.$eval('[data-visible="true"] .thread-scroll', ({ scrollTop }) => scrollTop);
  const left = await above();
  await show('other', exchanges(3));
  // Events go to "s", which is out of view now, so its turn begins while the other conversation is
  // shown.
  await tell({ type: 'agent_start' });
  await show('s');
  await frames();
  expect(Math.abs((await above()) - left)).toBeLessThan(3);
  // Both panes are still on the page: the first was hidden and not thrown away.
  expect(await browser.page.$$eval('.session-pane', ({ length }) => length)).toBe(2);
});

it('holds what a search has found in view while the rest comes', async () => {
  await show('s', exchanges(300));
  await isSettled();
  await browser.page.evaluate(() =>
    thread.store
      .getState()
      .navigateTranscript({ sessionId: 's', messageId: 's-200', query: 'question' }),
  );
  await vi.waitFor(async () => expect(await topOf('Question 100')).toBeGreaterThan(0));
  await isStill();
  const top = await topOf('Question 100');
  // The match must stand in the upper part of the view with some room above it, and not only
  // somewhere on the page.
  expect(top).toBeGreaterThan(50);
  expect(top).toBeLessThan(300);
  expect(await browser.page.evaluate(() => CSS.highlights.has('transcript-search'))).toBe(true);
  await browser.page.locator('.jump-latest-btn').click();
  // The end may not be drawn while the view is at the match, so the last prompt has to appear
  // before the distance to the end means anything.
  await vi.waitFor(async () => expect(await topOf('Question 299')).toBeGreaterThan(0));
  await vi.waitFor(async () => expect(await rest()).toBe(0));
});

it('copies messages whole of which only the beginning is shown', async () => {
  // 8000 times 12 characters and 8 more make 96,008, so a copy taken from what is drawn would come
  // out shorter.
  const long = `${'Long words. '.repeat(8000)}The end.`;
  await show('s', [{ role: 'user', content: long }, { content: long }, ...exchanges(8)]);
  await isSettled();
  await browser.page.evaluate(() => {
    const writeText = async (text: string) => {
      // The title carries the length out of the page, where the check can read it without access
      // to a real clipboard.
      document.title = `Copied ${text.length}`;
    };
    Object.defineProperty(navigator, 'clipboard', { value: { writeText } });
  });
  for (const id of ['s-0', 's-1']) {
    await browser.page.evaluate((row) => {
      // The title is emptied before each click; otherwise the second message would pass on the
      // result of the first, as both have the same length.
      document.title = '';
      document.querySelector<HTMLElement>(`[data-minimap-id="${row}"] .copy-btn`)?.click();
    }, id);
    await vi.waitFor(async () => {
      expect(await browser.page.title()).toBe(`Copied ${long.length}`);
    });
  }
});
