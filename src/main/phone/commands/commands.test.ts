/*
 * Drives the phone commands through the real model and compaction ports over a faked application,
 * so that a test can check the answer as well as the requests behind it. createPhone builds a
 * fresh application with one provider, one session and a table of answers, and its run passes a
 * command on and hands back the latest reply. A test plays a change in the application by altering
 * the returned objects, which later requests then report.
 */
import { describe, expect, it, vi } from 'vitest';
import type { InvokeInternal } from '#main/core';
import { CodedError, ErrorCodes } from '#shared/errors';
import { TESSARY_BASE_URL, TESSARY_VENDOR_KEY } from '#shared/models';
import { textsIn } from '#shared/translations';
import { PhoneCommands } from './commands.ts';
import { createPhoneCompact } from './compact.ts';
import { createPhoneModelPort } from './models.ts';

const { text } = textsIn('en');
const PROJECT = '/home/ada/harbor-times';

/** An application with 31 models, as its requests answer. */
function createPhone() {
  // Shared by the answers below and the tests: a model set through sessionConfigure is the one
  // that the next sessionGet reports.
  const session = {
    id: 's',
    projectPath: PROJECT,
    mode: 'agent',
    providerId: 'service',
    modelId: 'model-02',
    messageCount: 4,
  };
  // Its updatedAt is the revision kept in a snapshot, so another value here makes an earlier list
  // outdated.
  const provider = {
    id: 'service',
    enabled: true,
    vendorKey: TESSARY_VENDOR_KEY,
    baseUrl: TESSARY_BASE_URL,
    authKind: 'api_key',
    hasSecret: true,
    models: [],
    updatedAt: 'monday',
  };
  const status = { isRunning: false, pendingToolConfirmations: 0 };
  // Padded to two digits so that sorting as text keeps the order of the numbers. With 15 to a
  // page, 31 fill two pages and leave one model for the third.
  const models = Array.from({ length: 31 }, (_, index) => ({
    modelId: `model-${String(index + 1).padStart(2, '0')}`,
  }));
  const answers: Record<string, (...args: never[]) => unknown> = {
    sessionGet: () => ({ session }),
    providersList: () => ({ providers: [provider] }),
    settingsGet: () => ({}),
    agentGetStatus: () => ({ status }),
    agentCompact: () => ({ accepted: true }),
    // Reversed, so the numbers in the lists come out right only when the port sorts.
    providersListModels: () => ({ models: models.toReversed(), source: 'remote' }),
    sessionConfigure: (_: string, { modelId }: { modelId: string }) => {
      session.modelId = modelId;
      return { session };
    },
  };
  // Looks the answer up at the time of the call, so a test can put another in its place later.
  // Being async, it turns a throw into a rejection.
  const invoke = vi.fn(async (key: string, ...args: never[]) => answers[key]?.(...args));
  const backend = { invoke: invoke as unknown as InvokeInternal, changed: vi.fn() };
  const commands = new PhoneCommands({
    models: createPhoneModelPort(backend),
    compact: createPhoneCompact(backend),
    text,
  });
  const state = {
    phase: 'online' as const,
    projectPath: PROJECT,
    busy: false,
    approvalRequired: false,
    sessionId: 's' as string | undefined,
  };
  const replies: string[] = [];
  let isGone = false;
  const context = {
    state: state as typeof state & { sessionId: string },
    guard() {
      if (isGone) throw new Error('gone');
    },
    async ensureSession() {
      state.sessionId = 's';
      return 's';
    },
    reply: (answer: string) => void replies.push(answer),
  };
  return {
    answers,
    session,
    provider,
    status,
    state,
    commands,
    replies,
    called: (key: string) => invoke.mock.calls.filter(([called]) => called === key).length,
    leave: () => (isGone = true),
    async run(command: string) {
      await commands.run(command, context);
      return replies.at(-1);
    },
  };
}

const detail = (name: 'usage' | 'listFirst' | 'invalid' | 'failed' | 'busy' | 'compactUsage') =>
  text(`phone.commandDetails.${name}`);

describe('"/model"', () => {
  it('lists page by page, and chooses by the numbers of the last list', async () => {
    const phone = createPhone();
    expect(await phone.run('/model 3')).toBe(detail('listFirst'));
    const list = await phone.run('/model');
    expect(list).toContain('Current model: model-02\nAvailable language models (Page 1/3):\n1. ');
    expect(list).toContain('2. model-02 ✓\n3. model-03\n');
    expect(await phone.run('/model page 3')).toContain('(Page 3/3):\n31. model-31\n\n');
    // Zero passes as a number but leads to index -1, where there is no candidate.
    expect(await phone.run('/model 0')).toBe(detail('invalid'));
    expect(await phone.run('/model 31')).toBe('Conversation model changed: model-31');
    expect(phone.session.modelId).toBe('model-31');
    // The successful choice above has used up the list, so its numbers no longer count.
    expect(await phone.run('/model 3')).toBe(detail('listFirst'));
  });

  // A bare "set" is taken for a model id that the list lacks, hence "invalid" and not "usage".
  // "page 4" is refused only after discovery, as 31 models make three pages.
  it.each([
    ['page', detail('usage')],
    ['page 0', detail('usage')],
    ['page 02', detail('usage')],
    ['page 2 3', detail('usage')],
    ['page 4', detail('usage')],
    ['one two', detail('usage')],
    ['set', detail('invalid')],
    ['set model-05', 'Conversation model changed: model-05'],
    ['model-05', 'Conversation model changed: model-05'],
  ])('answers "%s"', async (words, answer) => {
    const phone = createPhone();
    expect(await phone.run(`/model ${words}`)).toBe(answer);
  });

  it('changes nothing when the provider is another one than in the list', async () => {
    const phone = createPhone();
    await phone.run('/model');
    phone.provider.updatedAt = 'tuesday';
    expect(await phone.run('/model 3')).toBe(detail('failed'));
    expect(phone.called('sessionConfigure')).toBe(0);
  });
});

describe('"/compact"', () => {
  // The last column is the number of agentCompact requests. In the third row the phone's own state
  // is not busy; it is the application's status that stops the command.
  it.each([
    ['/compact', 4, false, 'Context compacted. Continue in the same conversation.', 1],
    ['/compact', 0, false, text('phone.commandDetails.compactEmpty'), 0],
    ['/compact', 4, true, text('phone.commandDetails.compactFailed'), 0],
    ['/compact now', 4, false, detail('compactUsage'), 0],
  ])(
    '%s, with %i messages, while it runs: %s',
    async (command, count, isRunning, answer, costs) => {
      const phone = createPhone();
      phone.session.messageCount = count;
      phone.status.isRunning = isRunning;
      expect(await phone.run(command)).toBe(answer);
      expect(phone.called('agentCompact')).toBe(costs);
    },
  );

  it('says so when the conversation is too short for it', async () => {
    const phone = createPhone();
    phone.answers.agentCompact = () => {
      throw new CodedError(ErrorCodes.NOTHING_TO_COMPACT, 'There is nothing to compact yet');
    };
    expect(await phone.run('/compact')).toBe(text('phone.commandDetails.compactEmpty'));
  });
});

it('runs one command at a time, and is silent once the phone has gone on', async () => {
  const phone = createPhone();
  // Not awaited: run marks itself as running before it first waits, so the second command is
  // turned away.
  const first = phone.run('/status');
  expect(await phone.run('/status')).toBe(detail('busy'));
  // The first command is still waiting for its requests here. Its guard fails then, and again
  // before the failure would be reported, which leaves "busy" as the single reply.
  phone.leave();
  await first;
  expect(phone.replies).toHaveLength(1);
  expect(phone.commands.isBusy).toBe(false);
});
