/*
 * Turns whatever a tool throws into a result that the model can read, instead of letting it end
 * the work. Coded errors keep their own code and message, known system errors are reworded from a
 * table, and the rest is logged and reported as TOOL_FAILED. Two small factories make the errors
 * for calls that the user stopped or did not let run.
 */
import { CodedError, type ErrorCode, messageOf } from '#shared/errors';
import type { ToolResult } from '#shared/host';

/**
 * Explanations of the system's errors for the model: the words before the path, and those behind.
 */
const SYSTEM_ERRORS: Record<string, [ErrorCode, string, string?]> = {
  ENOENT: ['NOT_FOUND', 'There is no file or folder', 'Glob finds files by their names.'],
  ENOTDIR: ['NOT_FOUND', 'A file stands where a folder would have to be for'],
  EISDIR: ['READ_PATH_IS_DIRECTORY', 'This is a folder:'],
  EACCES: ['TOOL_FAILED', 'The system does not allow access to'],
  EPERM: ['TOOL_FAILED', 'The system does not allow access to'],
  EROFS: ['TOOL_FAILED', 'Nothing can be written on the disk of'],
  ENOSPC: ['TOOL_FAILED', 'The disk is full, so nothing was written to'],
  ENAMETOOLONG: ['INVALID_ARGUMENT', 'The name is too long:'],
  ELOOP: ['WORKSPACE_PATH_DENIED', 'Too many links follow one another on the way to'],
  EAGAIN: ['PROCESS_RESOURCE_EXHAUSTED', 'The system can start no more programs'],
  EMFILE: ['PROCESS_RESOURCE_EXHAUSTED', 'Too many files are open'],
  ENFILE: ['PROCESS_RESOURCE_EXHAUSTED', 'Too many files are open'],
  ENOMEM: ['PROCESS_RESOURCE_EXHAUSTED', 'The system has no memory left'],
};

/**
 * ENOENT with the path `a.txt` becomes `There is no file or folder a.txt. Glob finds files by
 * their names.`, while EMFILE without a path becomes `Too many files are open.` A system code that
 * the table lacks is treated like an error without one.
 */
function explain(error: unknown): { code: string; text: string } {
  if (error instanceof CodedError) {
    return { code: error.errorCode ?? 'TOOL_FAILED', text: error.message };
  }
  const { code, path } = error as NodeJS.ErrnoException;
  const known = code === undefined ? undefined : SYSTEM_ERRORS[code];
  if (known) {
    const [meaning, before, behind] = known;
    const sentence = path ? `${before} ${path}.` : `${before}.`;
    return { code: meaning, text: behind ? `${sentence} ${behind}` : sentence };
  }
  // An error without a code is unexpected, so its trace is logged.
  console.error('error: a tool failed in an unknown way:', error);
  return { code: 'TOOL_FAILED', text: messageOf(error) };
}

/** A failed call as the model and the transcript get it. */
export function failedResult(error: unknown): ToolResult {
  // Text and code each appear twice in the result, at the top and in `details`, and must agree.
  const { code, text } = explain(error);
  return {
    ok: false,
    isError: true,
    content: text,
    errorCode: code,
    details: { error: text, code },
  };
}

export const aborted = () => new CodedError('TOOL_ABORTED', 'The call was stopped by the user.');

/**
 * Shares its code with `aborted`, so only the message tells the model that the call never began.
 */
export const withdrawn = () =>
  new CodedError(
    'TOOL_ABORTED',
    'This was not run: instead of allowing it, the user wrote something or wanted you to stop.',
  );
