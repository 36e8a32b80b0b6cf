import type { AskAnswers, AskQuestion } from '#shared/chat';

/** Stands for an answer in the user's own words among the options of a question. */
export const ASK_TOOL_CUSTOM_ANSWER = '__asktool_custom__';

/** The user's choices so far for one question. */
export interface AskAnswer {
  values: string[];
  customSelected: boolean;
  customText: string;
  skipped: boolean;
}

export function initialAskAnswers(questions: readonly AskQuestion[]): AskAnswer[] {
  return questions.map(() => ({
    values: [],
    customSelected: false,
    customText: '',
    skipped: false,
  }));
}

/** The answer with one more choice, or one less. */
export function withAskChoice(
  answer: AskAnswer,
  choice: string,
  { multiSelect = false }: AskQuestion,
): AskAnswer {
  const chosen = { ...answer, skipped: false };
  if (choice === ASK_TOOL_CUSTOM_ANSWER) {
    const customSelected = !answer.customSelected;
    return { ...chosen, customSelected, values: multiSelect ? answer.values : [] };
  }
  if (!multiSelect) return { ...chosen, values: [choice], customSelected: false, customText: '' };
  const others = answer.values.filter((value) => value !== choice);
  const isNew = others.length === answer.values.length;
  return { ...chosen, values: isNew ? [...others, choice] : others };
}

export function answerValues({ values, customSelected, customText }: AskAnswer): string[] {
  const custom = customSelected ? customText.trim() : '';
  return custom ? [...values, custom] : values;
}

/** The answers as the agent gets them. */
export function askAnswersOf(answers: readonly AskAnswer[]): AskAnswers {
  return answers.map((answer) => {
    const values = answerValues(answer);
    return answer.skipped || values.length === 0 ? null : values;
  });
}

export function answerStatus(answer: AskAnswer): 'answered' | 'skipped' | 'unanswered' {
  if (answer.skipped) return 'skipped';
  return answerValues(answer).length > 0 ? 'answered' : 'unanswered';
}
