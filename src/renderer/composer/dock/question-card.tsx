/*
 * Leads the user through the questions of one request and sends the answers together at the end.
 * `QuestionCard` holds an answer for each question and the index of the one on screen; `Options`
 * keeps no state and reports each change as a whole new answer. Next and skip move on through
 * `goOn`, which submits after the last question, while declining submits at once from wherever the
 * user is.
 */
import './question-card.css';
import { useState } from 'react';
import { showError } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, Input, joinClassNames, QuestionIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { AskQuestion, AskToolRequest } from '#shared/chat';
import {
  ASK_TOOL_CUSTOM_ANSWER,
  type AskAnswer,
  answerValues,
  askAnswersOf,
  initialAskAnswers,
  withAskChoice,
} from './ask-answers.ts';

function Options(props: {
  question: AskQuestion;
  answer: AskAnswer;
  onChange(answer: AskAnswer): void;
}) {
  const { question, answer, onChange } = props;
  const { t } = useTranslator();
  // A question that does not say otherwise takes one choice, shown as radio buttons.
  const { options, multiSelect = false } = question;
  // An option's text is also its value and its React key, so the texts within a question must
  // differ from each other and from `ASK_TOOL_CUSTOM_ANSWER`. The custom choice comes last and is
  // tracked by `customSelected`, not in `values`.
  const choices = [
    ...options.map((text) => ({ value: text, text, isChosen: answer.values.includes(text) })),
    {
      value: ASK_TOOL_CUSTOM_ANSWER,
      text: t('askTool.customOption'),
      isChosen: answer.customSelected,
    },
  ];
  return (
    <fieldset className="asktool-options" aria-label={question.question}>
      {choices.map(({ value, text, isChosen }) => (
        <label key={value} className={joinClassNames('asktool-option', isChosen && 'selected')}>
          <input
            type={multiSelect ? 'checkbox' : 'radio'}
            checked={isChosen}
            onChange={() => onChange(withAskChoice(answer, value, question))}
          />
          {text}
        </label>
      ))}
      {answer.customSelected && (
        <Input
          className="asktool-custom-input"
          placeholder={t('askTool.customPlaceholder')}
          aria-label={t('askTool.customPlaceholder')}
          autoFocus
          value={answer.customText}
          onChange={({ target }) =>
            onChange({ ...answer, customText: target.value, skipped: false })
          }
        />
      )}
    </fieldset>
  );
}

/** What the agent wants to know, one question after the other. */
export function QuestionCard(props: { request: AskToolRequest; waiting: number }) {
  const { request, waiting } = props;
  const { t } = useTranslator();
  const { questions, requestId, sessionId } = request;
  // Built once, when the card mounts, and in the order of `questions`, so one index serves both
  // lists. A different request needs a fresh card, or it would meet the answers of the previous
  // one.
  const [answers, setAnswers] = useState(() => initialAskAnswers(questions));
  const [current, setCurrent] = useState(0);
  const [isBusy, setBusy] = useState(false);
  const [question, answer] = [questions[current], answers[current]];

  // Takes the finished list, with null for a question without an answer. Declining three questions
  // sends [null, null, null], whatever was already chosen. The card stays busy after a success; a
  // failure frees it with the answers kept.
  const submit = async (given: (string[] | null)[]) => {
    setBusy(true);
    try {
      await useAppStore.getState().resolveAsk(sessionId, { sessionId, requestId, answers: given });
    } catch (error) {
      showError(error);
      setBusy(false);
    }
  };
  // Answers the changed list as well as storing it, since `answers` keeps its old value until the
  // next render. Skipping the last question submits right away and would otherwise send the choice
  // that was just cleared. `with` copies the array, so React sees a new one.
  const change = (next: AskAnswer) => {
    const changed = answers.with(current, next);
    setAnswers(changed);
    return changed;
  };
  // With three questions, index 0 leads to 1 and 1 to 2; at 2, 3 < 3 is false and the answers are
  // sent. The index only grows, so there is no way back to an earlier question.
  const goOn = (given: AskAnswer[]) =>
    current + 1 < questions.length ? setCurrent(current + 1) : void submit(askAnswersOf(given));

  // Covers a request without questions, where index 0 finds nothing. It stands below the hooks,
  // which React needs in the same order at each render.
  if (!question || !answer) return null;
  const isLast = current + 1 === questions.length;
  return (
    <section
      className="asktool-card"
      aria-label={t('askTool.title')}
      aria-busy={isBusy || undefined}
    >
      <header>
        <QuestionIcon />
        <h2>{question.question}</h2>
        {questions.length > 1 && (
          <span className="asktool-progress tabular">
            {t('askTool.progress', { current: current + 1, total: questions.length })}
          </span>
        )}
      </header>
      <Options key={current} question={question} answer={answer} onChange={change} />
      <footer>
        {waiting > 0 && (
          <span className="permission-waiting">{t('askTool.queued', { count: waiting })}</span>
        )}
        <Button variant="ghost" disabled={isBusy} onClick={() => submit(questions.map(() => null))}>
          {t('askTool.decline')}
        </Button>
        <Button
          variant="ghost"
          disabled={isBusy}
          onClick={() =>
            goOn(change({ ...answer, values: [], customSelected: false, skipped: true }))
          }
        >
          {t('askTool.skip')}
        </Button>
        <Button
          variant="primary"
          busy={isBusy}
          disabled={answerValues(answer).length === 0}
          onClick={() => goOn(answers)}
        >
          {t(isLast ? 'askTool.submit' : 'askTool.next')}
        </Button>
      </footer>
    </section>
  );
}
