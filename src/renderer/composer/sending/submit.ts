import { create } from 'zustand';
import {
  focusComposer,
  runActiveExtensionCommand,
  runBuiltinCommand,
  showErrorToast,
} from '#renderer/commands';
import { translator } from '#renderer/foundation';
import {
  type DraftText,
  draftKey,
  draftSessionId,
  ensureChatAccess,
  followDraft,
  getDraft,
  HOME_DRAFT_KEY,
  hasDoubts,
  isEmptyDraft,
  type NewTask,
  sendFromField,
  takeFromDraft,
  useAppStore,
  withoutArrived,
} from '#renderer/store';
import {
  BUILTIN_COMMANDS,
  composeFallbackPromptPaths,
  expandFileTokens,
  isBuiltinCommandId,
  trustedExtensionCommandName,
} from '#shared/composer';
import type { TextKey } from '#shared/texts';
import { askedIn, sendChosenAnswers } from './asked.ts';
import { holdIfRefused, sendWhenReady } from './held-prompt.ts';
import { parseSlashCommand, resolveComposerCommand, slashCommandAction } from './slash-commands.ts';

/** The drafts that wait where they were written, for what their command does or for the account. */
const useWaitingDrafts = create<Record<string, boolean>>()(() => ({}));

export const useIsWaitingDraft = (key: string) => useWaitingDrafts((state) => state[key] === true);

const setWaiting = (key: string, isWaiting: boolean) =>
  useWaitingDrafts.setState({ [key]: isWaiting });

/** The longest wait without a message: the service has usually answered by then. */
const SHORT_WAIT_MS = 400;

const say = (text: TextKey, variant: 'info' | 'error') =>
  useAppStore.getState().showToast(translator.t(text), { variant });

/** A draft as it goes to the store, by its text. */
const draftSnapshot = (text: string, { fileReferences }: DraftText): DraftText => ({
  text: text.trim(),
  fileReferences: fileReferences.filter(({ token }) => !token || text.includes(token)),
});

/**
 * A new task has no conversation yet that could show its prompt while the service is asked about the
 * account. So the prompt stays in its field until then.
 */
async function awaitAccount(key: string): Promise<boolean> {
  const slow = setTimeout(setWaiting, SHORT_WAIT_MS, key, true);
  try {
    if (!(await ensureChatAccess())) return false;
    await useAppStore.getState().whenSessionsListed();
    return true;
  } finally {
    clearTimeout(slow);
    setWaiting(key, false);
  }
}

/** Answers what is to be sent of a text in which others stand that may have been sent already. */
async function withoutDoubts(key: string, text: string): Promise<string> {
  setWaiting(key, true);
  try {
    return await withoutArrived(key, text);
  } finally {
    setWaiting(key, false);
  }
}

interface Sending {
  /** The text to send: all of the draft, or what its command has left of it. */
  text: string;
  target: string | NewTask;
  steer: boolean;
  /** The key of the draft by now: a new task takes it along as soon as it is there. */
  field(): string;
}

/**
 * What is written while the agent asks something is an answer, too. Behind the turn, it would wait for
 * as long as the agent waits. But it must not take a question away that its writer has yet to see.
 */
async function asAnswer(sending: Sending): Promise<Sending> {
  const { text, target, steer } = sending;
  const asked = typeof target === 'string' ? askedIn(target) : undefined;
  if (!asked || (!steer && text.trimStart().startsWith('/'))) return sending;
  if (asked === 'answer') await sendChosenAnswers();
  return { ...sending, steer: asked === 'answer' };
}

async function send(draft: DraftText, sending: Sending): Promise<void> {
  const { text, target, steer, field } = sending;
  const { sendPrompt, steerPrompt } = useAppStore.getState();
  const content = expandFileTokens(text, draft.fileReferences);
  const { id } = sendFromField(field(), draft);
  const prompt = { id, ...draftSnapshot(text, draft) };
  await (steer ? steerPrompt(content, prompt) : sendPrompt(content, prompt, target));
}

/** The text behind the command's own word. */
const bodyOf = (text: string) => text.trim().replace(/^\S+\s*/, '');

/**
 * Carries out what a draft commands. Answers what is left for the agent: all of a draft that is no
 * command, and nothing when the command was all, or can't be carried out now.
 */
async function runCommand(field: () => string, draft: DraftText): Promise<string | undefined> {
  const { text } = draft;
  const parsed = parseSlashCommand(composeFallbackPromptPaths(text, draft.fileReferences));
  if (!parsed) return text;
  const taken = slashCommandAction(parsed, await resolveComposerCommand(parsed.name));
  if (taken.action === 'prompt') return text;
  if (taken.action === 'blocked') {
    say('chat.slashCommandSourceUnavailable', 'error');
    return undefined;
  }
  // Commands act on the session in view. Whoever has gone to another one finds the draft as it was.
  if (draftKey(useAppStore.getState().activeSessionId) !== field()) return undefined;
  const { command, body } = taken;
  const extensionCommand = trustedExtensionCommandName(command.id);
  if (extensionCommand) await runActiveExtensionCommand(extensionCommand, body);
  else if (!body) await runBuiltinCommand(command.id);
  else if (isBuiltinCommandId(command.id) && BUILTIN_COMMANDS[command.id].takesPrompt) {
    await runBuiltinCommand(command.id);
    return bodyOf(text);
  } else return text;
  if (getDraft(field()).text.startsWith(text)) takeFromDraft(field(), draft);
  return undefined;
}

/** Carries out a draft's command, while the draft waits. Answers what is still to be sent, if anything. */
async function afterCommand(
  key: string,
  draft: DraftText,
  { target, ...sending }: Sending,
): Promise<Sending | undefined> {
  setWaiting(key, true);
  try {
    const text = await runCommand(sending.field, draft);
    if (text === undefined) return undefined;
    // The command may have changed the mode of the next task.
    const { draftConfiguration } = useAppStore.getState();
    const isNew = typeof target !== 'string';
    return { ...sending, text, target: isNew ? { ...target, draftConfiguration } : target };
  } catch (error) {
    showErrorToast(error);
    return undefined;
  } finally {
    setWaiting(key, false);
  }
}

export interface SubmitOptions {
  /** Says it to the turn that runs. */
  steer?: boolean;
  modelReady: boolean;
  inputBlocked: boolean;
  sendBlocked: boolean;
}

/**
 * Sends a draft, or does what it commands. The field is free for the next one at once; what can't be
 * sent comes back. What only lacks an account goes off once there is one.
 */
export function submitDraft(key: string, options: SubmitOptions): Promise<void> {
  const { text } = getDraft(key);
  return holdIfRefused({ text, steer: options.steer ?? false }, () => submit(key, options));
}

/** The drafts that were submitted and are still in their fields, as they were at the last press. */
const submitted = new Map<string, DraftText>();

/** Sends a draft once it is known that it can go, and that nothing of it has gone already. */
async function sendWhenSettled(key: string, draft: DraftText, sending: Sending): Promise<void> {
  const { field } = sending;
  const isWhole = sending.text === draft.text;
  let { text } = draft;
  let meant = sending;
  submitted.set(key, draft);
  try {
    if (key === HOME_DRAFT_KEY && !(await awaitAccount(key))) return;
    // Whoever has gone on writing and pressed again means all of it.
    if (isWhole) text = submitted.get(key)?.text ?? text;
    if (hasDoubts(field())) text = await withoutDoubts(field(), text);
    meant = await asAnswer(sending);
  } catch (error) {
    showErrorToast(error);
    return;
  } finally {
    submitted.delete(key);
  }
  const written = getDraft(field());
  const sent = { text, fileReferences: written.fileReferences };
  // What was changed meanwhile goes nowhere.
  if (!written.text.startsWith(text) || isEmptyDraft(draftSnapshot(text, sent))) return;
  await send(sent, isWhole ? { ...meant, text } : meant);
}

async function submit(key: string, options: SubmitOptions): Promise<void> {
  const { steer = false, modelReady, inputBlocked, sendBlocked } = options;
  const draft = getDraft(key);
  if (isEmptyDraft(draftSnapshot(draft.text, draft)) || useWaitingDrafts.getState()[key]) return;
  if (draft.fileReferences.some(({ isSaving }) => isSaving)) {
    say('chat.pasteInProgress', 'info');
    return;
  }
  if (sendBlocked) {
    // What can be written already is for a session that still loads.
    if (!inputBlocked) sendWhenReady({ key, text: draft.text, steer });
    return;
  }
  if (submitted.has(key)) {
    submitted.set(key, draft);
    return;
  }
  // The task keeps the project it was begun in, also when the user goes elsewhere meanwhile.
  const target = draftSessionId(key) ?? useAppStore.getState().homeTask();
  const whole: Sending = { text: draft.text, target, steer, field: followDraft(key) };
  const isCommand = !steer && draft.text.trimStart().startsWith('/');
  const sending = isCommand ? await afterCommand(key, draft, whole) : whole;
  if (!sending) return;
  if (!steer && !modelReady) {
    if ((await ensureChatAccess()) && getDraft(sending.field()).text === draft.text) {
      say('errors.MODEL_NOT_CONFIGURED', 'error');
    }
    return;
  }
  focusComposer();
  await sendWhenSettled(key, draft, sending);
}
