import { create } from 'zustand';
import { focusComposer } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import {
  draftSessionId,
  findSession,
  getDraft,
  isKeptHere,
  rewriteDraft,
  useAppStore,
  useDrafts,
} from '#renderer/store';
import { reinsertFileTokens, stripFileTokens } from '#shared/composer';
import { ErrorCodes, messageOf } from '#shared/errors';
import { record } from '#shared/values';

/** The latest rewording of a draft and its outcome. It counts until the draft is edited. */
interface Enhancement {
  isRunning: boolean;
  /** The text that was to be reworded. */
  source: string;
  result?: string;
  error?: { message: string; code: string };
}

const useEnhancements = create<Record<string, Enhancement>>()(() => ({}));

const EMPTY = 'PROMPT_ENHANCEMENT_EMPTY';
const FAILED = 'PROMPT_ENHANCEMENT_FAILED';

function failureOf(error: unknown): Enhancement['error'] {
  const code = record(error)?.code;
  return {
    message:
      code === ErrorCodes.TIMEOUT
        ? translator.t('chat.enhancementTimeout')
        : messageOf(error) || translator.t('chat.enhancementFailed'),
    code: typeof code === 'string' ? code : FAILED,
  };
}

interface EnhancementModel {
  providerId?: string | undefined;
  modelId?: string | undefined;
}

/** Has a model put the draft better. The user can go on writing, and then nothing comes of it. */
export async function enhancePrompt(key: string, model: EnhancementModel): Promise<void> {
  const { text: source, fileReferences } = getDraft(key);
  const request: Enhancement = { isRunning: true, source };
  useEnhancements.setState({ [key]: request });
  const settle = (outcome: Partial<Enhancement>) => {
    const isCurrent = useEnhancements.getState()[key] === request;
    if (isCurrent) useEnhancements.setState({ [key]: { isRunning: false, source, ...outcome } });
  };
  const isWanted = () =>
    useEnhancements.getState()[key] === request && getDraft(key).text === source;
  try {
    const session = findSession(useAppStore.getState(), draftSessionId(key));
    const { enhancedDraft } = await api.enhancePrompt({
      // A model of this machine does it, also for a task on another one.
      ...(session && isKeptHere(session) && { sessionId: session.id }),
      draft: stripFileTokens(source, fileReferences),
      ...model,
    });
    if (!isWanted()) return settle({});
    const reworded = enhancedDraft.trim();
    if (!stripFileTokens(reworded, fileReferences).trim()) {
      const message = 'The model returned an empty enhanced draft.';
      return settle({ error: { message, code: EMPTY } });
    }
    const result = reinsertFileTokens(source, reworded, fileReferences);
    rewriteDraft(key, result);
    settle({ result });
  } catch (error) {
    settle(isWanted() ? { error: failureOf(error) } : {});
  }
}

export function undoPromptEnhancement(key: string): void {
  const { source, result } = useEnhancements.getState()[key] ?? {};
  if (source === undefined || result !== getDraft(key).text) return;
  rewriteDraft(key, source);
  // The button that was pressed goes.
  focusComposer();
}

export function clearEnhancementError(key: string): void {
  useEnhancements.setState({ [key]: { isRunning: false, source: '' } });
}

/** The state of a draft's rewording, until the draft is edited. */
export function useEnhancement(key: string) {
  const { isRunning = false, source, result, error } = useEnhancements((state) => state[key]) ?? {};
  const canUndo = useDrafts((drafts) => result !== undefined && drafts[key]?.text === result);
  const isAsked = useDrafts((drafts) => drafts[key]?.text === source);
  return {
    enhancingPrompt: isRunning,
    canUndo,
    enhancementError: isAsked ? error : undefined,
  };
}
