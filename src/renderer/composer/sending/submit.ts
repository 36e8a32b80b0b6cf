import { create } from 'zustand';
import {
  focusComposer,
  runActiveExtensionCommand,
  runBuiltinCommand,
  showErrorToast,
} from '#renderer/commands';
import { translator } from '#renderer/foundation';
import {
  changeDraft,
  type DraftText,
  draftKey,
  draftSessionId,
  ensureChatAccess,
  filesIn,
  getDraft,
  HOME_DRAFT_KEY,
  isEmptyDraft,
  keepWhileSending,
  type NewTask,
  newTaskOf,
  useAppStore,
} from '#renderer/store';
import {
  BUILTIN_COMMANDS,
  composeFallbackPromptPaths,
  expandFileTokens,
  isBuiltinCommandId,
  trustedExtensionCommandName,
} from '#shared/composer';
import type { TextKey } from '#shared/texts';
import { replaceInDraft } from '../editor/draft-editor.ts';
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

/** Takes out what is on its way. What was written behind it meanwhile stays. */
function clearDraftForKey(key: string, { text, fileReferences: sent }: DraftText): void {
  if (!getDraft(key).text.startsWith(text)) return;
  if (text) replaceInDraft(key, { start: 0, end: text.length }, '');
  const { fileReferences } = getDraft(key);
  changeDraft(key, {
    fileReferences: fileReferences.filter((file) => file.token || !sent.includes(file)),
  });
}

/** A returned prompt is put before the text that was written meanwhile. */
export function restoreDraftForKey(key: string, { text, fileReferences }: DraftText): void {
  const written = getDraft(key);
  const isRepeated = written.text.trim() === text.trim();
  if (!isRepeated) {
    const isAlone = written.text.trim() === '';
    const end = isAlone ? written.text.length : 0;
    replaceInDraft(key, { start: 0, end }, isAlone ? text : `${text}\n`);
  }
  const inLine = filesIn(getDraft(key).text);
  const beside = [...fileReferences, ...written.fileReferences].filter(({ token }) => !token);
  changeDraft(key, { fileReferences: [...inLine, ...new Set(beside)] });
}

/** A prompt from the home screen comes back where it went: to the session that was made for it. */
function createReturn(key: string): () => string {
  const { sessions } = useAppStore.getState();
  return () => {
    const { activeSessionId } = useAppStore.getState();
    const isNew = activeSessionId && !sessions.some(({ id }) => id === activeSessionId);
    return key === HOME_DRAFT_KEY && isNew ? activeSessionId : key;
  };
}

/**
 * A new task has no conversation yet that could show its prompt while the service is asked about the
 * account. So the prompt stays in its field until then, and goes nowhere when it was changed there.
 */
async function awaitAccount(key: string, { text }: DraftText): Promise<boolean> {
  const slow = setTimeout(setWaiting, SHORT_WAIT_MS, key, true);
  try {
    if (!(await ensureChatAccess())) return false;
    await useAppStore.getState().whenSessionsListed();
  } finally {
    clearTimeout(slow);
    setWaiting(key, false);
  }
  return getDraft(key).text.startsWith(text);
}

interface Sending {
  /** The text to send: all of the draft, or what its command has left of it. */
  text: string;
  target: string | NewTask;
  steer: boolean;
}

async function send(key: string, draft: DraftText, sending: Sending): Promise<void> {
  const { text, target, steer } = sending;
  const { sendPrompt, steerPrompt } = useAppStore.getState();
  const content = expandFileTokens(text, draft.fileReferences);
  const prompt = draftSnapshot(text, draft);
  const returnKey = createReturn(key);
  clearDraftForKey(key, draft);
  // The copy is made once the draft is empty: after a crash, the prompt must not come back twice.
  const letGo = keepWhileSending(key, draft);
  try {
    const isSent = await (steer
      ? steerPrompt(content, prompt)
      : sendPrompt(content, prompt, target));
    if (!isSent) restoreDraftForKey(returnKey(), draft);
  } finally {
    letGo();
  }
}

/** The text behind the command's own word. */
const bodyOf = (text: string) => text.trim().replace(/^\S+\s*/, '');

/**
 * Carries out what a draft commands. Answers what is left for the agent: all of a draft that is no
 * command, and nothing when the command was all, or can't be carried out now.
 */
async function runCommand(key: string, draft: DraftText): Promise<string | undefined> {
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
  if (draftKey(useAppStore.getState().activeSessionId) !== key) return undefined;
  const { command, body } = taken;
  const extensionCommand = trustedExtensionCommandName(command.id);
  if (extensionCommand) await runActiveExtensionCommand(extensionCommand, body);
  else if (!body) await runBuiltinCommand(command.id);
  else if (isBuiltinCommandId(command.id) && BUILTIN_COMMANDS[command.id].takesPrompt) {
    await runBuiltinCommand(command.id);
    return bodyOf(text);
  } else return text;
  clearDraftForKey(key, draft);
  return undefined;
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
  let text: string | undefined = draft.text;
  // The task keeps the project it was begun in, also when the user goes elsewhere meanwhile.
  let target = draftSessionId(key) ?? newTaskOf(useAppStore.getState());
  if (!steer) {
    if (draft.text.trimStart().startsWith('/')) {
      setWaiting(key, true);
      try {
        text = await runCommand(key, draft);
      } catch (error) {
        showErrorToast(error);
        return;
      } finally {
        setWaiting(key, false);
      }
      if (text === undefined) return;
      // The command may have changed the mode of the next task.
      const { draftConfiguration } = useAppStore.getState();
      if (typeof target !== 'string') target = { ...target, draftConfiguration };
    }
    if (!modelReady) {
      if ((await ensureChatAccess()) && getDraft(key).text === draft.text) {
        say('errors.MODEL_NOT_CONFIGURED', 'error');
      }
      return;
    }
  }
  focusComposer();
  if (key === HOME_DRAFT_KEY && !(await awaitAccount(key, draft))) return;
  await send(key, draft, { text, target, steer });
}
