/*
 * Puts questions to the user in the middle of a turn and holds the tool call until something
 * settles it. The call registers a resolver under a fresh request id, emits the request and waits;
 * answer() finds the resolver by that id. An interruption ends the wait without answers, and an
 * abort of the call makes it fail.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { AskAnswers, AskQuestion } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { AgentEvents } from '../agent/events.ts';
import { type AgentTool, defineTool, type ToolContext } from './tool.ts';

const askArguments = z.object({
  questions: z
    .array(
      z.object({
        question: z.string().trim().min(1),
        options: z
          .array(z.string().trim().min(1))
          .min(2)
          .max(6)
          .describe('Short answers to choose from. The user can always write another one.'),
        multiSelect: z.boolean().optional().describe('More than one answer may be chosen.'),
      }),
    )
    .min(1)
    .max(4),
});

function report(questions: readonly AskQuestion[], answers: AskAnswers): string {
  // Answers are matched to questions by position, and a missing entry counts the same as an empty
  // one. With "A" and "B" chosen for the first of two questions and nothing for the second, the
  // report reads "A, B" and "(skipped)".
  if (questions.every((_, index) => !answers[index]?.length)) {
    return 'The user answered none of the questions. Decide yourself, and say what you assumed.';
  }
  return questions
    .map(({ question }, index) => {
      const answer = answers[index];
      return `${question}\n→ ${answer?.length ? answer.join(', ') : '(skipped)'}`;
    })
    .join('\n\n');
}

/** The questions of a session that wait for the user. */
export class Questions {
  private readonly open = new Map<string, (answers: AskAnswers) => void>();

  get size(): number {
    return this.open.size;
  }

  answer(requestId: string, answers: AskAnswers): void {
    const resolve = this.open.get(requestId);
    // An entry goes as soon as its wait has ended, so an answer that comes after an interruption
    // ends up here.
    if (!resolve) throw new CodedError(ErrorCodes.NOT_FOUND, 'The question is no longer open');
    resolve(answers);
  }

  /** The tool that asks. What the user writes, or their wish to stop, takes the place of an answer. */
  tool(events: AgentEvents): AgentTool {
    return defineTool({
      name: 'Ask',
      description:
        'Asks the user up to four questions and waits for the answers. Use it when the task can be read in ways that lead to different work and the project does not tell which is meant; not for what you can find out or sensibly decide yourself.',
      arguments: askArguments,
      run: async ({ questions }, context) => {
        const answers = await this.wait(events, questions, context);
        if (!answers) return { text: 'The user did not answer, but wrote or did something else.' };
        return { text: report(questions, answers), details: { questions, answers } };
      },
    });
  }

  private wait(
    events: AgentEvents,
    questions: AskQuestion[],
    { toolCallId, signal, interrupted }: ToolContext,
  ): Promise<AskAnswers | undefined> {
    const requestId = randomUUID();
    const end = AbortSignal.any([signal, interrupted]);
    return new Promise<AskAnswers | undefined>((resolve, reject) => {
      // A signal that has already aborted fires no further event, so the listener below would
      // never run. Throwing inside the executor rejects the promise before anything is registered
      // or shown.
      end.throwIfAborted();
      // Registered before the request is emitted, so that even an immediate answer finds its
      // resolver.
      this.open.set(requestId, resolve);
      end.addEventListener(
        'abort',
        () => (signal.aborted ? reject(signal.reason) : resolve(undefined)),
        { once: true },
      );
      const { sessionId } = events.origin;
      events.emit({
        type: 'asktool_request',
        request: { requestId, sessionId, toolCallId, questions },
      });
    }).finally(() => this.open.delete(requestId));
  }
}
