/*
 * Plays out one scripted instruction as a model's answer. Each act is a generator that yields
 * parts to be sent and pauses; when those parts call tools, the results come back as the value of
 * the yield, and the act goes on to speak about them. Most tool calls go through one helper, which
 * looks for an offered tool by purpose and speaks up if there is none. Acts build on each other
 * with yield*, so an edit may turn into a write and a write may put a read in between.
 */
import type { ToolOffer } from '../chat/request.ts';
import { ServiceError } from '../http.ts';
import { type Instruction, readInstructions } from './instructions.ts';
import { describeFilm, describePictures } from './media.ts';
import { ESSAY, planFor, SHOWCASE, SLOW_WORDS, thoughtsOn, webPages } from './samples.ts';
import {
  code,
  describeAnswers,
  describeFile,
  describeFiles,
  describeFolder,
  describeMatches,
  describeRun,
  fileLines,
  hasFailed,
  reasonOf,
} from './summaries.ts';
import { argumentsFor, type Purpose, toolFor, type Values } from './tools.ts';

/** A search of the web that the service makes itself. */
export interface WebSearch {
  query: string;
  pages: { url: string; title: string }[];
  /** One of them that is read. */
  opened?: string;
  /** Takes the time that a search takes. */
  wait?(): Promise<void>;
}

/** A piece of an answer. Texts that follow each other are paragraphs. */
export type Part =
  | { type: 'reasoning' | 'text'; text: string; wordsPerSecond?: number }
  | { type: 'call'; name: string; arguments: string }
  | ({ type: 'search' } & WebSearch)
  | { type: 'break' };

/** Hands over what is to be sent next; where that calls tools, their results come back. */
export type Act = Generator<Part[], void, string[]>;

/**
 * What acts base their choices on. They read it and set nothing on it.
 */
export interface Stage {
  tools: ToolOffer[];
  reasons: boolean;
  /** Whether the model may search the web by itself. */
  webSearch: boolean;
  /** Whether the model has already asked to plan. */
  askedToPlan: boolean;
  /** The file of the picture that was made last. */
  lastPicture?: string | undefined;
  /** Whether a failure that is ordered so many times is still due at this place. */
  failureIsDue(times: number): boolean;
}

/**
 * Names what is to be achieved, not a tool: which of the offered tools serves the purpose is found
 * out when the call is made.
 */
type Call = [purpose: Purpose, values: Values];

export const say = (text: string): Part[] => [{ type: 'text', text }];

/** Says something and calls tools. Without results, a tool was missing and that has been said. */
function* use(
  stage: Stage,
  words: string,
  ...calls: Call[]
): Generator<Part[], string[] | undefined, string[]> {
  const parts: Part[] = [];
  if (stage.reasons) {
    // The titles double as the reasoning: "Read a.ts" and "Read b.ts" become "read a.ts, read
    // b.ts".
    const steps = calls.map(([, { title }]) => title.charAt(0).toLowerCase() + title.slice(1));
    parts.push({ type: 'reasoning', text: `The next thing to do: ${steps.join(', ')}.` });
  }
  parts.push({ type: 'text', text: words });
  for (const [purpose, values] of calls) {
    // All or nothing: the parts are handed over only after the loop, so one missing tool means
    // that none of the calls is made.
    const tool = toolFor(purpose, stage.tools);
    if (!tool) {
      yield say(`That needs a tool for “${purpose}”, and I have none here.`);
      return undefined;
    }
    const parameters = argumentsFor(tool.parameters, values);
    parts.push({ type: 'call', name: tool.name, arguments: JSON.stringify(parameters) });
  }
  // The value of this yield is what the runner passes to next(): the results of the calls.
  return yield parts;
}

/**
 * Carries out a single instruction. Where a helper returns undefined, the missing tool has been
 * mentioned already, so the cases fall back to an empty list and add nothing.
 */
export function* act(step: Instruction, stage: Stage): Act {
  switch (step.do) {
    case 'read': {
      const names = step.paths.map(code).join(' and ');
      const results = yield* use(stage, `I'll read ${names}.`, ...step.paths.map(readCall));
      // Results carry no path of their own. They are taken to come in the order of the calls, so
      // the index leads back to the path.
      for (const [index, result] of (results ?? []).entries()) {
        const path = step.paths[index] ?? '';
        yield say(
          hasFailed(result)
            ? `I could not read ${code(path)}: ${reasonOf(result)}.`
            : describeFile(path, result),
        );
      }
      return;
    }
    case 'list': {
      const { path } = step;
      const call: Call = ['list', { path, pattern: '*', title: 'List the files' }];
      const results = yield* use(stage, 'Let me look.', call);
      for (const result of results ?? []) {
        yield say(
          hasFailed(result)
            ? `I could not look into ${code(path)}: ${reasonOf(result)}.`
            : describeFolder(path, result),
        );
      }
      return;
    }
    case 'find': {
      const { pattern } = step;
      const call: Call = ['find', { pattern, title: `Find ${pattern}` }];
      const results = yield* use(stage, 'Let me look.', call);
      for (const result of results ?? []) yield say(describeFiles(pattern, result));
      return;
    }
    case 'search': {
      const { text, path } = step;
      const values: Values = { pattern: text, path, title: `Search for ${text}` };
      const results = yield* use(stage, `I'll search for ${code(text)}.`, ['search', values]);
      for (const result of results ?? []) yield say(describeMatches(text, result));
      return;
    }
    case 'searchWeb': {
      if (!stage.webSearch) {
        yield say('I cannot search the web here. It has to be switched on for this model.');
        return;
      }
      const { query } = step;
      const pages = webPages(query);
      const [first, second] = pages;
      const thought: Part = {
        type: 'reasoning',
        text: `Somebody will have written about ${query}.`,
      };
      // Both searches go out in one step, and nothing is awaited from them: the pages are known
      // beforehand, so the summary below does not depend on a result.
      yield [
        ...(stage.reasons ? [thought] : []),
        { type: 'search', query, pages, opened: first?.url },
        { type: 'search', query: `${query} explained`, pages: pages.slice(1) },
      ];
      yield say(
        `I found ${pages.length} pages about ${query}. The best are “${first?.title}” and “${second?.title}”.`,
      );
      return;
    }
    case 'use': {
      const { tool, args } = step;
      // Also finds a tool behind a prefix: "tides" matches "harbour_tides", but not "lowtides".
      // The first match in the order of the offers wins.
      const offer = stage.tools.find(({ name }) => name === tool || name.endsWith(`_${tool}`));
      if (!offer) {
        yield say(`I have no tool ${code(tool)} here.`);
        return;
      }
      // The arguments are passed on as the text they were given as, without being fitted to the
      // tool's parameters.
      const call: Part = { type: 'call', name: offer.name, arguments: args };
      const results = yield [...say(`I'll use ${code(offer.name)}.`), call];
      for (const result of results) {
        yield say(
          hasFailed(result) ? `It failed: ${reasonOf(result)}.` : `It answered: ${result.trim()}`,
        );
      }
      return;
    }
    case 'draw': {
      // When there is no earlier picture, "again" draws from the prompt alone. JSON.stringify
      // drops a key that is undefined, so the tool then sees no images at all.
      const images = step.again && stage.lastPicture ? [stage.lastPicture] : undefined;
      const items = step.prompts.map((prompt) => ({ prompt, images }));
      return yield* order(stage, 'GenerateImages', { items }, describePictures);
    }
    case 'film': {
      const film = { operation: 'video-create', prompt: step.prompt, seconds: 4 };
      return yield* order(stage, 'PlatformMedia', film, describeFilm);
    }
    case 'write':
      return yield* write(stage, step.path, step.text);
    case 'edit':
      return yield* edit(stage, step);
    case 'run': {
      const { command } = step;
      const values: Values = { command, title: `Run ${command}` };
      const results = yield* use(stage, `I'll run ${code(command)}.`, ['run', values]);
      for (const result of results ?? []) yield say(describeRun(command, result));
      return;
    }
    case 'ask': {
      const { question, options } = step;
      const values: Values = { question, options, title: 'Question' };
      const results = yield* use(stage, 'One question first.', ['ask', values]);
      for (const result of results ?? []) {
        yield say(
          hasFailed(result) ? 'No answer, then. I go on without one.' : describeAnswers(result),
        );
      }
      return;
    }
    case 'plan':
      return yield* plan(stage, step.topic);
    case 'think':
      // Sent as reasoning whatever stage.reasons says, because thinking is what was asked for.
      yield [{ type: 'reasoning', text: thoughtsOn(step.topic) }];
      yield say(
        `I have thought about ${step.topic}. The short version: start with the smallest part that can be tried out, look at the result, and only then decide on the rest.`,
      );
      return;
    case 'delegate': {
      const values: Values = { task: step.task, title: step.task.slice(0, 60) };
      const results = yield* use(stage, "I'll hand this to a helper.", ['delegate', values]);
      // A report is shown as a quotation, so each line break in it is followed by a new "> ";
      // otherwise its later paragraphs would fall out of the quotation.
      for (const result of results ?? []) {
        yield say(
          hasFailed(result)
            ? `The helper did not get it done: ${reasonOf(result)}.`
            : `The helper reports:\n\n> ${result.trim().replaceAll('\n', '\n> ')}`,
        );
      }
      return;
    }
    case 'skill': {
      const calls = step.ids.map((id): Call => ['skill', { id, title: `Read the skill ${id}` }]);
      const results = yield* use(stage, 'I look up how this is done.', ...calls);
      for (const [index, result] of (results ?? []).entries()) {
        const id = code(step.ids[index] ?? '');
        yield say(
          hasFailed(result)
            ? `I could not read the skill ${id}: ${reasonOf(result)}.`
            : `I have read the skill ${id}: ${result.split('\n').length} lines that a real model would keep to.`,
        );
      }
      return;
    }
    case 'fail':
      // Thrown before anything is yielded, so the refusal comes without any text from this act.
      if (stage.failureIsDue(step.times)) throw failure(step.reason);
      yield say('This time it worked.');
      return;
    case 'break':
      // The unfinished sentence and the break go out in one step, so nothing gets between them.
      // Once the failure has been used up, only the sentence below is sent.
      if (stage.failureIsDue(step.times)) {
        yield [{ type: 'text', text: 'This answer will not come to its' }, { type: 'break' }];
      }
      yield say('The answer is complete this time.');
      return;
    case 'slow':
      // The pace is worked out from the wanted duration: a text of 300 words in 60 seconds goes
      // out at 5 words a second.
      yield [
        {
          type: 'text',
          text: SLOW_WORDS,
          wordsPerSecond: SLOW_WORDS.split(' ').length / step.seconds,
        },
      ];
      return;
    case 'essay':
      yield say(ESSAY);
      return;
    case 'showcase':
      yield say(SHOWCASE);
      return;
    case 'say':
      yield say(step.text);
      return;
  }
}

/** Has something made that is paid for. */
function* order(
  { tools }: Stage,
  name: string,
  args: object,
  describe: (result: string) => string,
): Act {
  // Goes by the exact name of the tool, not by purpose, since the arguments are made for just that
  // one.
  if (!tools.some((tool) => tool.name === name)) {
    yield say('I have no tool here that could make it.');
    return;
  }
  const results = yield [
    ...say('That takes a moment.'),
    { type: 'call', name, arguments: JSON.stringify(args) },
  ];
  // Failed results are passed on as well, so describe has to tell them apart itself.
  for (const result of results) yield say(describe(result));
}

function* write(stage: Stage, path: string, text: string): Act {
  const call: Call = ['write', { path, text, title: `Write ${path}` }];
  let results = yield* use(stage, `I'll write ${code(path)}.`, call);
  // A careful tool wants a file to be read before it is written over.
  if (results?.some((result) => /\bread it\b/i.test(result))) {
    yield* use(stage, 'That file exists, so I read it first.', readCall(path));
    // The results of the second attempt replace the first, so the refusal is not reported. There
    // is no third attempt: whatever comes back now is final.
    results = yield* use(stage, 'Now I can write it.', call);
  }
  for (const result of results ?? []) {
    yield say(
      hasFailed(result)
        ? `I could not write ${code(path)}: ${reasonOf(result)}.`
        : `${code(path)} is written.`,
    );
  }
}

/**
 * Shared by reading, writing and editing, so that a file is asked for in the same way in all
 * three.
 */
const readCall = (path: string): Call => ['read', { path, title: `Read ${path}` }];

function* edit(stage: Stage, step: Extract<Instruction, { do: 'edit' }>): Act {
  const { path } = step;
  const [before] = (yield* use(stage, `First I look at ${code(path)}.`, readCall(path))) ?? [];
  // Without a reading there is nothing to compare with, so the edit ends here; a missing tool has
  // been mentioned by then.
  if (before === undefined) return;
  const lines = hasFailed(before) ? [] : fileLines(before);
  // A file that is empty or could not be read has no line to hook an addition to, so the text is
  // written as a new file. With a "from" to look for, this way is closed and a failed reading is
  // reported below.
  if (lines.length === 0 && step.from === undefined) return yield* write(stage, path, step.to);
  if (hasFailed(before)) {
    yield say(`I could not read ${code(path)}: ${reasonOf(before)}.`);
    return;
  }
  const change = changeOf(lines, step);
  // Happens only when "from" is not in the file, or is replaced by itself. Without "from" the text
  // is appended, which always makes a difference.
  if (!change) {
    yield say(`${code(path)} has no ${code(step.from ?? '')}.`);
    return;
  }
  const { from, to } = change;
  // The same change in a second form, as one block, passed along with from and to so that tools
  // with either kind of parameter can be served.
  const block = `<<<<<<< SEARCH\n${from}\n=======\n${to}\n>>>>>>> REPLACE`;
  const call: Call = ['edit', { path, from, to, block, title: `Edit ${path}` }];
  for (const result of (yield* use(stage, 'Now the change.', call)) ?? []) {
    yield say(
      hasFailed(result)
        ? `I could not change ${code(path)}: ${reasonOf(result)}.`
        : `${code(path)} is changed.`,
    );
  }
}

/** The lines that change, with as many before them as it takes to name one place only. */
function changeOf(
  lines: string[],
  { from, to }: { from?: string; to: string },
): { from: string; to: string } | undefined {
  const whole = lines.join('\n');
  // Without "from" the text goes to the end, less its trailing white space. Otherwise every
  // occurrence is replaced; the function keeps signs such as "$&" in the new text from being read
  // as patterns.
  const changed =
    from === undefined ? `${whole}\n${to.trimEnd()}` : whole.replaceAll(from, () => to);
  if (changed === whole) return undefined;
  const after = changed.split('\n');
  let start = 0;
  // Skips the equal lines at the top but stops at the last old line, so that something is left to
  // search for. Appending c to a, b gives start 1: "b" becomes "b" and "c".
  while (start < lines.length - 1 && lines[start] === after[start]) start += 1;
  let end = lines.length;
  // How many lines were added, or lost if negative. It shifts an index from the end of the old
  // lines to its counterpart in the new ones.
  const grown = after.length - lines.length;
  // Drops equal lines from the bottom, but keeps at least one old line and does not run past start
  // in the new text. With a, b, c and b turned into x, start is 1 and end goes from 3 to 2, which
  // leaves just b and x.
  while (end > start + 1 && end + grown > start && lines[end - 1] === after[end + grown - 1]) {
    end -= 1;
  }
  const searched = () => lines.slice(start, end).join('\n');
  // Takes in lines above until the text occurs once or the top is reached. In a, x, b, x with only
  // the last x changed, "x" is found twice, so the search becomes "b" and "x".
  while (start > 0 && whole.indexOf(searched()) !== whole.lastIndexOf(searched())) start -= 1;
  // Both sides can begin at the same start, because the lines above the change are equal in old
  // and new.
  return { from: searched(), to: after.slice(start, end + grown).join('\n') };
}

function* plan(stage: Stage, topic: string): Act {
  // The second argument says whether the topic itself can be read as instructions.
  const proposal = planFor(topic, readInstructions(topic).steps.length > 0);
  if (!toolFor('plan', stage.tools)) {
    // Asks for plan mode once at most, as askedToPlan stops a second request. The proposal is said
    // as plain text either way, so the plan is not lost without a tool for it.
    if (toolFor('enterPlan', stage.tools) && !stage.askedToPlan) {
      yield* use(stage, 'That deserves a plan.', ['enterPlan', { title: 'Start to plan' }]);
    }
    yield say(
      `${proposal}\n\nIn plan mode, with a project open, I would submit this for your approval.`,
    );
    return;
  }
  const look: Call = ['list', { path: '.', pattern: '*', title: 'List the files' }];
  // The tool is checked beforehand because use would otherwise remark on its absence, and looking
  // around is optional here. What it finds is not used: the proposal is made already.
  if (toolFor('list', stage.tools)) yield* use(stage, 'I look around before I plan.', look);
  const values: Values = {
    plan: proposal,
    title: `Plan for ${topic}`.slice(0, 80),
    question: 'Shall I go ahead like this?',
  };
  const results = yield* use(stage, 'Here is my plan.', ['plan', values]);
  for (const result of results ?? []) {
    yield say(
      hasFailed(result)
        ? `The plan did not go through: ${reasonOf(result)}.`
        : 'The plan is with you.',
    );
  }
}

/** The refusals that a service answers with, by status or by name. */
function failure(reason: string): ServiceError {
  // A name such as "context" becomes NaN, which fails all the comparisons with numbers below.
  const status = Number(reason);
  if (reason === 'context') {
    return new ServiceError(
      400,
      "This model's maximum context length is 272000 tokens. The messages have more.",
      {
        code: 'context_length_exceeded',
        param: 'messages',
      },
    );
  }
  if (status === 429) {
    return new ServiceError(429, 'Too many requests. Try again in a moment.', {
      code: 'rate_limit_exceeded',
      retryAfterSeconds: 1,
    });
  }
  if (status === 401) {
    return new ServiceError(401, 'The API key is missing or not valid.', {
      code: 'invalid_api_key',
    });
  }
  // Other error statuses pass through, so "503" gives 503. Names that are not known and numbers
  // outside 400 to 599, such as "200", give 500.
  return new ServiceError(
    status >= 400 && status < 600 ? status : 500,
    'The model failed, as it was told to.',
  );
}
