const PAIRING_LINE = 'WEXA_HOST_PAIRING_TOKEN ';

/** Keeps the pairing token out of what is logged or shown. */
export const redactBootstrapOutput = (text: string): string =>
  text
    .split('\n')
    .map((line) => (line.startsWith(PAIRING_LINE) ? `${PAIRING_LINE}<redacted>` : line))
    .join('\n');

/** The last thing that ssh has said. */
export const lastSshDiagnostic = (stderr: string): string =>
  stderr
    .split(/\r?\n/)
    .map((line) => line.trim())
    .findLast((line) => line !== '') ?? '';
