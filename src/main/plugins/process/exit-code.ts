const WORD = 2 ** 32;
const HIGH = 2 ** 31;

/** How a process ended, for logs and messages. Windows reports its own codes as large numbers. */
export function describeExit(code: number | null): {
  exitCode: number | null;
  exitCodeHex?: string;
  label: string;
} {
  if (code === null) return { exitCode: null, label: 'exit code unknown' };
  const exitCode = code < 0 ? code + WORD : code;
  if (exitCode < HIGH || exitCode >= WORD) return { exitCode, label: `exit code ${exitCode}` };
  const exitCodeHex = `0x${exitCode.toString(16).toUpperCase()}`;
  return { exitCode, exitCodeHex, label: `exit code ${exitCode} (${exitCodeHex})` };
}
