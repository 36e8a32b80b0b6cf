import { mkdir } from 'node:fs/promises';
import process from 'node:process';
import * as z from 'zod';
import { CodedError, type ErrorCode } from '#shared/errors';
import type { ToolResultDetails } from '#shared/host';
import { type CommandShellId, type CommandShellOption, isCommandShellId } from '#shared/shells';
import { TOOLS } from '#shared/tools';
import { baseFolder } from '../files/places.ts';
import { MAX_PREVIEW_CHARS } from '../permission/gate.ts';
import { type Caller, createTool, type Tool, type ToolOutput, wholeNumber } from '../tool.ts';
import { commandEnvironment } from './environment.ts';
import { CommandOutput } from './output.ts';
import { type CommandEnd, runCommand } from './process.ts';
import { proxySecretsHidden } from './proxy-secrets.ts';
import { findShell, listShells, misreadCommand, SHELL_ADVICE, shellArguments } from './shells.ts';

/** Six hours, for builds and tests that take all night. */
const MAX_TIMEOUT_MS = 21_600_000;

/** How often somebody who looks on is told of new output, and how much of it. */
const LOOK_MS = 250;
const SHOWN_CHARS = 8_000;

const LANGUAGES = { powershell: 'PowerShell', cmd: 'batch', posix: 'Bash' };

const ELSEWHERE = 'Begin the command with `cd`.';
const IN_BACKGROUND = 'Have the command itself start the program in the background.';
const LIMIT = 'Use `timeoutMs`.';

export interface BashCollaborators {
  configuredShell(): CommandShellId | undefined;
  /** What commands get beside host-core's own variables, such as the proxy, which it runs without. */
  variables(): Record<string, string>;
  /** Tells what a running command has put out so far. */
  onOutput(caller: Caller, details: ToolResultDetails): void;
}

function describe(shell: CommandShellOption | null): string {
  const language = shell ? LANGUAGES[shell.dialect] : 'shell';
  return [
    `Runs a command on the user's computer, in the project folder. It is read by ${shell?.label ?? 'the command shell'}, so write it in ${language} syntax.`,
    shell && SHELL_ADVICE[shell.id],
    "Every call starts anew: a changed folder or variable does not last. There is no input and no terminal, so pass the options by which programs don't ask.",
    `A command is ended after ${TOOLS.Bash.timeoutMs / 1000} seconds unless \`timeoutMs\` allows more. Of a long output only the beginning and the end are shown.`,
    'To leave a program running, such as a server, start it in the background with its output in a file.',
    'To read, search and change files, use the tools made for that: the user can follow and take back what they do.',
  ]
    .filter(Boolean)
    .join('\n');
}

/** The shell that the turn's commands are written for, or else the one that is in use. */
function shellFor(caller: Caller, configured: CommandShellId | undefined): CommandShellOption {
  const { choices, effective } = listShells(configured);
  if (isCommandShellId(caller.commandShell)) {
    const asked = choices.find(({ id }) => id === caller.commandShell);
    if (asked?.available) return asked;
    if (effective) {
      throw new CodedError(
        'COMMAND_SHELL_CHANGED',
        `Commands now run in ${effective.label}. Write this one in ${LANGUAGES[effective.dialect]} syntax.`,
      );
    }
  }
  if (effective) return effective;
  throw new CodedError('SHELL_NOT_FOUND', 'This computer has no command shell that can be used.');
}

/** Calls `tell` a few times a second while something changes. */
function followed(tell: () => void) {
  let timer: NodeJS.Timeout | undefined;
  return {
    changed() {
      timer ??= setTimeout(() => {
        timer = undefined;
        tell();
      }, LOOK_MS);
    },
    stop: () => clearTimeout(timer),
  };
}

/** Why a command did not come to a good end. */
interface Failure {
  code: ErrorCode;
  text: string;
}

const STOPPED: Failure = { code: 'TOOL_ABORTED', text: 'The command was stopped by the user.' };

const overdue = (timeoutMs: number): Failure => ({
  code: 'TOOL_TIMEOUT',
  text: `The command was ended after ${timeoutMs / 1000} seconds. Pass a larger \`timeoutMs\` if it needs more.`,
});

function badEnd({ exitCode, signal }: CommandEnd): Failure | undefined {
  if (exitCode === 0) return undefined;
  const end = signal ? `was ended by ${signal}` : `ended with exit code ${exitCode}`;
  return { code: 'TOOL_FAILED', text: `The command ${end}.` };
}

function report(
  output: Record<'stdout' | 'stderr', CommandOutput>,
  { exitCode }: CommandEnd,
  failure: Failure | undefined,
): ToolOutput {
  const stdout = output.stdout.toString();
  const stderr = output.stderr.toString();
  const said = [stdout.trimEnd(), stderr.trim() && `stderr:\n${stderr.trimEnd()}`, failure?.text];
  return {
    content: said.filter(Boolean).join('\n\n') || 'No output.',
    details: {
      stdout,
      stderr,
      exitCode,
      truncated: output.stdout.isTruncated || output.stderr.isTruncated,
      // An exit code speaks for itself.
      ...(failure && exitCode === null && { error: failure.text, code: failure.code }),
    },
    errorCode: failure?.code,
  };
}

export const createBash = ({ configuredShell, variables, onOutput }: BashCollaborators): Tool =>
  createTool({
    name: 'Bash',
    describe,
    // The command would run in the wrong place, or be ended in the middle of its work.
    mistaken: {
      timeout: LIMIT,
      timeoutms: LIMIT,
      workdir: ELSEWHERE,
      workingdirectory: ELSEWHERE,
      directory: ELSEWHERE,
      cwd: ELSEWHERE,
      runinbackground: IN_BACKGROUND,
      isbackground: IN_BACKGROUND,
      background: IN_BACKGROUND,
    },
    arguments: z.object({
      command: z.string().min(1).max(MAX_PREVIEW_CHARS).describe('The command.'),
      timeoutMs: wholeNumber(1, MAX_TIMEOUT_MS)
        .optional()
        .describe(`After how many milliseconds to end it. Default: ${TOOLS.Bash.timeoutMs}.`),
    }),

    async prepare({ command: line, timeoutMs: wanted = TOOLS.Bash.timeoutMs }, caller) {
      const shell = shellFor(caller, configuredShell());
      const cwd = baseFolder(caller.session);
      const misread = misreadCommand(shell.id, line, cwd);
      if (misread) throw new CodedError('INVALID_ARGUMENT', misread);
      const program = findShell(shell.id) ?? shell.id;
      // Without a limit of its own, the caller waits no longer than the usual one.
      const timeoutMs = caller.timeoutMs ?? Math.min(wanted, TOOLS.Bash.timeoutMs);

      return {
        access: { kind: 'run', command: line },
        async run(signal) {
          if (cwd === caller.session.scratchPath) await mkdir(cwd, { recursive: true });

          const env = commandEnvironment({ ...process.env, ...variables() });
          const conceal = proxySecretsHidden(env);
          const output = { stdout: new CommandOutput(conceal), stderr: new CommandOutput(conceal) };
          const look = followed(() =>
            onOutput(caller, {
              stdout: output.stdout.latest(SHOWN_CHARS),
              stderr: output.stderr.latest(SHOWN_CHARS),
            }),
          );
          const timeout = AbortSignal.timeout(timeoutMs);
          const command = {
            program,
            args: shellArguments(shell.id, line),
            cwd,
            env,
            onOutput(stream: keyof typeof output, chunk: Buffer) {
              output[stream].add(chunk);
              look.changed();
            },
          };
          const end = await runCommand(command, AbortSignal.any([signal, timeout])).finally(
            look.stop,
          );
          if (signal.aborted) return report(output, end, STOPPED);
          return report(output, end, timeout.aborted ? overdue(timeoutMs) : badEnd(end));
        },
      };
    },
  });
