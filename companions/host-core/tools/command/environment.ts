/**
 * Variables by which the programs of this product talk to each other, which may hold secrets, and the
 * one by which they find none of their own in a project on Windows.
 */
const OURS = /^(?:(?:WEXA|TESSARY)_|NoDefaultCurrentDirectoryInExePath$)/i;

/** Without a language, programs on macOS take text for ASCII. Terminals there name one by themselves. */
const languageOf = ({ LANG, LC_ALL, LC_CTYPE }: NodeJS.ProcessEnv) =>
  process.platform === 'darwin' && !(LANG || LC_ALL || LC_CTYPE) ? { LC_CTYPE: 'UTF-8' } : {};

/** The environment that the agent's commands get: the user's own. */
export function commandEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const own = Object.entries(env).filter(([name]) => !OURS.test(name));
  return {
    ...Object.fromEntries(own),
    ...languageOf(env),
    // Tells programs that nobody can answer them and that they need not draw.
    TERM: 'dumb',
    GIT_TERMINAL_PROMPT: '0',
  };
}
