import { mkdir } from 'node:fs/promises';
import process from 'node:process';
import { z } from 'zod';
import { CodedError } from '#shared/errors';
import type { ToolResultDetails } from '#shared/host';
import { DEFAULT_COMMAND_TIMEOUT_MS } from '#shared/rpc';
import { type CommandShellId, type CommandShellOption, isCommandShellId } from '#shared/shells';
import { baseFolder } from '../files/places.ts';
import { type Caller, createTool, type Tool, wholeNumber } from '../tool.ts';
import { commandEnvironment } from './environment.ts';
import { CommandOutput } from './output.ts';
import { runCommand } from './process.ts';
import { findShell, listShells, shellArguments } from './shells.ts';

const MAX_TIMEOUT_MS = 1_800_000;

/** How often somebody who looks on is told of new output, and how much of it. */
const LOOK_MS = 250;
const SHOWN_CHARS = 8_000;

const LANGUAGES = { powershell: 'PowerShell', cmd: 'batch', posix: 'Bash' };

export interface BashCollaborators {
  configuredShell(): CommandShellId | undefined;
  /** Tells what a running command has put out so far. */
  onOutput(caller: Caller, details: ToolResultDetails): void;
}

function describe(shell: CommandShellOption | null): string {
  const language = shell ? LANGUAGES[shell.dialect] : 'shell';
  return [
    `Runs a command on the user's computer, in the project folder. It is read by ${shell?.label ?? 'the command shell'}, so write it in ${language} syntax.`,
    "Every call starts anew: a changed folder or variable does not last. There is no input and no terminal, so pass the options by which programs don't ask.",
    `A command is ended after ${DEFAULT_COMMAND_TIMEOUT_MS / 1000} seconds unless \`timeoutMs\` allows more. Of a long output only the beginning and the end are shown.`,
    'To leave a program running, such as a server, start it in the background with its output in a file.',
    'To read, search and change files, use the tools made for that: the user can follow and take back what they do.',
  ].join('\n');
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

export const createBash = ({ configuredShell, onOutput }: BashCollaborators): Tool =>
  createTool({
    name: 'Bash',
    risk: 'high',
    describe,
    arguments: z.object({
      command: z.string().min(1).describe('The command.'),
      timeoutMs: wholeNumber(1, MAX_TIMEOUT_MS)
        .optional()
        .describe(`After how many milliseconds to end it. Default: ${DEFAULT_COMMAND_TIMEOUT_MS}.`),
    }),

    async prepare({ command, timeoutMs }, caller) {
      const shell = shellFor(caller, configuredShell());
      const program = findShell(shell.id) ?? shell.id;
      // Without a limit of its own, the caller waits no longer than the usual one.
      const limitMs =
        caller.timeoutMs ??
        Math.min(timeoutMs ?? DEFAULT_COMMAND_TIMEOUT_MS, DEFAULT_COMMAND_TIMEOUT_MS);

      return {
        access: { kind: 'run', risk: 'high', reason: 'Runs a command on this computer.' },
        async run(signal) {
          const cwd = baseFolder(caller.session);
          if (cwd === caller.session.scratchPath) await mkdir(cwd, { recursive: true });

          const output = { stdout: new CommandOutput(), stderr: new CommandOutput() };
          let told: NodeJS.Timeout | undefined;
          const tell = () => {
            told = undefined;
            onOutput(caller, {
              stdout: output.stdout.latest(SHOWN_CHARS),
              stderr: output.stderr.latest(SHOWN_CHARS),
            });
          };
          const timeout = AbortSignal.timeout(limitMs);
          const { exitCode, signal: endedBy } = await runCommand(
            {
              program,
              args: shellArguments(shell.id, command),
              cwd,
              env: commandEnvironment(process.env),
              onOutput(stream, chunk) {
                output[stream].add(chunk);
                told ??= setTimeout(tell, LOOK_MS);
              },
            },
            AbortSignal.any([signal, timeout]),
          ).finally(() => clearTimeout(told));

          const stdout = output.stdout.toString();
          const stderr = output.stderr.toString();
          const outcome = signal.aborted
            ? { errorCode: 'TOOL_ABORTED', said: 'The command was stopped by the user.' }
            : timeout.aborted
              ? {
                  errorCode: 'TOOL_TIMEOUT',
                  said: `The command was ended after ${limitMs / 1000} seconds. Pass a larger \`timeoutMs\` if it needs more.`,
                }
              : exitCode === 0
                ? undefined
                : {
                    errorCode: 'TOOL_FAILED',
                    said: endedBy
                      ? `The command was ended by ${endedBy}.`
                      : `The command ended with exit code ${exitCode}.`,
                  };
          const parts = [
            stdout.trimEnd(),
            stderr.trim() && `stderr:\n${stderr.trimEnd()}`,
            outcome ? outcome.said : !stdout.trim() && !stderr.trim() && 'No output.',
          ];
          return {
            content: parts.filter(Boolean).join('\n\n'),
            details: {
              stdout,
              stderr,
              exitCode,
              truncated: output.stdout.isTruncated || output.stderr.isTruncated,
              // An exit code speaks for itself.
              ...(outcome && exitCode === null && { error: outcome.said, code: outcome.errorCode }),
            },
            errorCode: outcome?.errorCode,
          };
        },
      };
    },
  });
