/*
 * Dictates into the running application: a key press starts listening, a virtual microphone
 * speaks, and the words are looked for in the composer's draft. One application, page and
 * microphone serve the three tests, and the draft passes from one to the next, so their order
 * matters. What the page does after a key or a word comes later, so the checks on it are repeated
 * until they hold.
 */
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { KeyCombination, Page } from '#platform';
import { eventually } from '#test/eventually';
import { canSpeak, startVirtualMicrophone, type VirtualMicrophone } from '#test/virtual-microphone';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

const key = (code: string, more: Partial<KeyCombination> = {}): KeyCombination => ({
  code,
  alt: false,
  control: false,
  meta: false,
  shift: false,
  ...more,
});
const TOGGLE = key('KeyV', { control: true, shift: true });

describe.runIf(canSpeak)('somebody who speaks', () => {
  let whole: WholeApplication;
  let page: Page;
  let microphone: VirtualMicrophone;

  beforeAll(async () => {
    whole = await startWholeApplication();
    page = whole.page;
    microphone = await startVirtualMicrophone(join(whole.folder, 'sound'));
    // Until the composer is rendered the query gives null and focus() throws, so this is repeated.
    await eventually(() => page.evaluate(`document.querySelector('.composer-input').focus()`));
  });
  afterAll(async () => {
    await whole.end();
    microphone.stop();
  });

  const draft = () => page.evaluate(`document.querySelector('.composer-input').textContent`);
  // With no overlay in the page the query gives undefined, so expectPhase(undefined) waits for the
  // overlay to go.
  const expectPhase = (phase: string | undefined) =>
    eventually(async () =>
      expect(await page.evaluate(`document.querySelector('.voice-overlay')?.dataset.phase`)).toBe(
        phase,
      ),
    );

  it('finds the words at the end of the draft', async () => {
    // There is no space after 'Please', yet the pattern below wants one before the next word, so
    // dictation has to add it.
    await page.evaluate(`document.execCommand('insertText', false, 'Please')`);
    page.pressKey(TOGGLE);
    await expectPhase('listening');
    await microphone.speak('list the files');
    page.pressKey(TOGGLE);
    // How well the ears of the service understand is up to them.
    await eventually(async () => expect(await draft()).toMatch(/^Please \w/));
    await expectPhase(undefined);
    expect(await microphone.listeners()).toBe(0);
  });

  it('is left alone by an agent that begins a session elsewhere', async () => {
    const { application } = whole;
    await page.evaluate(`document.execCommand('selectAll'), document.execCommand('delete')`);
    page.pressKey(TOGGLE);
    await expectPhase('listening');
    await microphone.speak('list the files');
    const { session } = await application.invokeInternal('sessionCreate', { title: 'Elsewhere' });
    application.events.sessions.emit({ reason: 'mcp.session', selectSessionId: session.id });
    // The title in the page shows that the event has arrived there before dictation is stopped.
    await eventually(async () =>
      expect(await page.evaluate('document.body.innerText')).toContain('Elsewhere'),
    );
    page.pressKey(TOGGLE);
    await eventually(async () => expect(await draft()).toMatch(/\w/));
  });

  it('is no longer heard after Escape, nor on another page', async () => {
    // The draft still holds the words of the previous test.
    const before = String(await draft());
    page.pressKey(TOGGLE);
    await expectPhase('listening');
    expect(await microphone.listeners()).toBe(1);
    page.pressKey(key('Escape'));
    await expectPhase(undefined);
    await eventually(async () => expect(await microphone.listeners()).toBe(0));
    expect(await draft()).toBe(before);

    page.pressKey(TOGGLE);
    await expectPhase('listening');
    await microphone.speak('run the tests');
    // Leaving for another page ends the listening, but what was said until then still reaches the
    // draft.
    page.pressKey(key('Comma', { control: true }));
    await eventually(async () => expect(await microphone.listeners()).toBe(0));
    await eventually(async () =>
      expect(String(await draft()).length).toBeGreaterThan(before.length),
    );
  });
});
