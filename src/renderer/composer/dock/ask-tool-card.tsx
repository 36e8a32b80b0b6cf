/*
 * Shows the questions of one request one at a time and sends all answers together after the last.
 * The answers and the index of the open question form one state, which is also kept outside the
 * component at each change, so that a card mounted again can go on from there. The options hold no
 * answer themselves: they report a changed one, and the card puts it in its place in the list.
 * Declining skips all this and sends null for each question.
 */
import './ask-tool-card.css';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  CheckIcon,
  Input,
  joinClassNames,
  moveFocusByKey,
  RequestCard,
  StatusMark,
  writeOn,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { AskQuestion, AskToolRequest } from '#shared/chat';
import { legible } from '#shared/legible';
import {
  ASK_TOOL_CUSTOM_ANSWER,
  type AskAnswer,
  answerStatus,
  answerValues,
  askAnswersOf,
  initialAskAnswers,
  withAskChoice,
} from '../sending/ask-answers.ts';
import {
  forgetUnsentAnswers,
  keepUnsentAnswers,
  questionsShown,
  type UnsentAnswers,
  unsentAnswers,
} from '../sending/asked.ts';

/**
 * The answer is controlled from above: onChange receives a whole new answer, not just the part
 * that changed.
 */
interface OptionsProps {
  question: AskQuestion;
  answer: AskAnswer;
  disabled: boolean;
  onChange(answer: AskAnswer): void;
  /** Enter in the field for another answer. */
  onEnter(): void;
}

function Options({ question, answer, disabled, onChange, onEnter }: OptionsProps) {
  const { t } = useTranslator();
  const { options, multiSelect = false } = question;
  // Without any options, the entry for own words is the first one, so the Tab key still has a
  // place to stop.
  const [firstOption = ASK_TOOL_CUSTOM_ANSWER] = options;
  // The one option that Tab reaches in a single choice. With a and b and nothing chosen it is a;
  // once b is chosen, b gets tabIndex 0 and a gets -1. Where several may be chosen, this value
  // plays no part.
  const [chosen = firstOption] = answer.customSelected ? [ASK_TOOL_CUSTOM_ANSWER] : answer.values;
  const option = (value: string, text: string, isChosen: boolean) => (
    <button
      key={value}
      type="button"
      {...{ role: multiSelect ? 'checkbox' : 'radio', 'aria-checked': isChosen }}
      className={joinClassNames(
        'asktool-option',
        value === ASK_TOOL_CUSTOM_ANSWER && 'asktool-custom-option',
        isChosen && 'selected',
      )}
      // Of several that exclude one another, the Tab key stops at one; the arrows lead to the others.
      tabIndex={multiSelect || value === chosen ? 0 : -1}
      disabled={disabled}
      onClick={() => onChange(withAskChoice(answer, value, question))}
    >
      <span className="asktool-mark">{isChosen && <CheckIcon size={12} strokeWidth={2.5} />}</span>
      {text}
    </button>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it moves the focus among its buttons
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a name
    <div
      className={joinClassNames('asktool-options', multiSelect && 'is-multiple')}
      role={multiSelect ? 'group' : 'radiogroup'}
      aria-label={question.question}
      onKeyDown={(event) => {
        moveFocusByKey(event);
        // Words that begin no option are for the agent.
        const dock = event.currentTarget.closest('.composer-dock');
        // Outside a dock both lookups give nothing, and writeOn gets undefined in place of a
        // field.
        writeOn(event, dock?.querySelector<HTMLElement>('.composer-input'));
      }}
    >
      {options.map((text) => option(text, legible(text), answer.values.includes(text)))}
      {option(ASK_TOOL_CUSTOM_ANSWER, t('askTool.customOption'), answer.customSelected)}
      {answer.customSelected && (
        <Input
          className="asktool-custom-input"
          placeholder={t('askTool.customPlaceholder')}
          aria-label={t('askTool.customPlaceholder')}
          autoFocus
          disabled={disabled}
          value={answer.customText}
          onChange={({ target }) =>
            onChange({ ...answer, customText: target.value, skipped: false })
          }
          onKeyDown={(event: KeyboardEvent) => {
            // While an input method is composing, Enter confirms the characters and must not leave
            // the question.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            event.preventDefault();
            // A held Enter counts once. The next question may open with its own text field
            // focused, and the repeated key would otherwise run on through it.
            if (!event.repeat) onEnter();
          }}
        />
      )}
    </div>
  );
}

/**
 * Maps an answer's status to the look of its mark. The current question is not looked up here but
 * shown as "unread".
 */
const MARKS = { answered: 'completed', skipped: 'stopped', unanswered: 'selected' } as const;

/**
 * The starting state is read once, at mount, so another request needs a new card. The dock sees to
 * that by using the request id as key.
 */
function useAnswers(request: AskToolRequest): [UnsentAnswers, (next: UnsentAnswers) => void] {
  const [answers, setAnswers] = useState(
    (): UnsentAnswers =>
      unsentAnswers(request) ?? { answers: initialAskAnswers(request.questions), current: 0 },
  );
  // Changes must go through here and not straight to setAnswers, or the kept copy would fall
  // behind what is shown.
  const keep = (next: UnsentAnswers) => {
    keepUnsentAnswers(request, next);
    setAnswers(next);
  };
  return [answers, keep];
}

export interface AskToolCardProps {
  request: AskToolRequest;
  /** How many requests wait behind this one. */
  queued?: number;
}

/** The agent's questions, one after the other. */
export function AskToolCard({ request, queued = 0 }: AskToolCardProps) {
  const { t } = useTranslator();
  const { questions, requestId, sessionId } = request;
  const [{ answers, current }, setAnswers] = useAnswers(request);
  const [isBusy, setBusy] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a request is told anew, and is the same
  useEffect(() => questionsShown(request), [requestId]);
  const [question, answer] = [questions[current], answers[current]];
  // Questions and answers belong together by index, so nothing is drawn when either is missing
  // there. The return has to come after the hooks, which must run in the same order on each
  // render.
  if (!question || !answer) return null;

  // Takes one entry per question, a list of values or null. After a success the card stays busy,
  // so nothing can be sent twice before it goes away.
  const submit = async (given: (string[] | null)[]) => {
    if (isBusy) return;
    setBusy(true);
    try {
      await useAppStore.getState().resolveAsk(sessionId, { requestId, sessionId, answers: given });
      // Comes after the await, so a failed sending leaves the kept answers in place. The error
      // branch then frees the buttons for another try.
      forgetUnsentAnswers(request);
    } catch (error) {
      showErrorToast(error);
      setBusy(false);
    }
  };
  // With three questions the last index is 2, and 2 + 1 equals 3.
  const isLast = current + 1 === questions.length;
  // Stores the given answer and moves on, or sends. `with` makes a copy, so the list in the state
  // is not altered. On the last question the index stays, and `next` is passed to submit directly
  // because `answers` still holds the old list in this render.
  const goOn = (given: AskAnswer) => {
    const next = answers.with(current, given);
    setAnswers({ answers: next, current: isLast ? current : current + 1 });
    if (isLast) void submit(askAnswersOf(next));
  };
  // Going on without a usable answer counts as skipping, for example when own words are selected
  // but blank. That selection is kept here, whereas the skip button also clears the values and the
  // selection. Text already typed stays in both cases.
  const next = () => goOn(answerValues(answer).length > 0 ? answer : { ...answer, skipped: true });
  const skip = () => goOn({ ...answer, values: [], customSelected: false, skipped: true });

  return (
    <RequestCard
      className="asktool-card"
      label={t('askTool.title')}
      isBusy={isBusy}
      shown={current}
    >
      <header>
        <StatusMark status="permission" label={t('askTool.title')} />
        <span role="status">{t('askTool.title')}</span>
        {queued > 0 && (
          <span className="asktool-queued">{t('askTool.queued', { count: queued })}</span>
        )}
        <button
          type="button"
          className="asktool-decline"
          disabled={isBusy}
          onClick={() => submit(questions.map(() => null))}
        >
          {t('askTool.decline')}
        </button>
      </header>
      <h2>
        {questions.length > 1 && (
          <span className="sr-only">{t('askTool.questionNumber', { number: current + 1 })} </span>
        )}
        {legible(question.question)}
      </h2>
      <Options
        key={current}
        question={question}
        answer={answer}
        disabled={isBusy}
        onChange={(changed) => setAnswers({ answers: answers.with(current, changed), current })}
        onEnter={next}
      />
      <footer>
        {questions.length > 1 && (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
          <div role="group" aria-label={t('askTool.indicatorLabel')} className="asktool-indicators">
            {answers.map((one, index) => {
              // The status names the class, the mark and the translation key, so a new status
              // needs an entry in each. Clicking a mark changes the index alone and leaves the
              // answers as they are.
              const status = answerStatus(one);
              const label = t(`askTool.status.${status}`, { number: index + 1 });
              const isCurrent = index === current;
              return (
                <button
                  // biome-ignore lint/suspicious/noArrayIndexKey: questions keep their places
                  key={index}
                  type="button"
                  className={joinClassNames('asktool-indicator', status, isCurrent && 'current')}
                  aria-current={isCurrent ? 'step' : undefined}
                  aria-label={label}
                  title={label}
                  disabled={isBusy}
                  onClick={() => setAnswers({ answers, current: index })}
                >
                  <StatusMark status={isCurrent ? 'unread' : MARKS[status]} label={label} />
                </button>
              );
            })}
            <span role="status" className="tabular">
              {t('askTool.progress', { current: current + 1, total: questions.length })}
            </span>
          </div>
        )}
        <Button variant="ghost" disabled={isBusy} onClick={skip}>
          {t('askTool.skip')}
        </Button>
        <Button variant="primary" busy={isBusy} onClick={next}>
          {t(isLast ? 'askTool.submit' : 'askTool.next')}
        </Button>
      </footer>
    </RequestCard>
  );
}
