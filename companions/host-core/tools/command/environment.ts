/** Variables by which the programs of this product talk to each other. They may hold secrets. */
const OURS = /^(?:WEXA|TESSARY)_/i;

/** The environment that the agent's commands get: the user's own. */
export function commandEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const own = Object.entries(env).filter(([name]) => !OURS.test(name));
  // Tells programs that nobody can answer them and that they need not draw.
  return { ...Object.fromEntries(own), TERM: 'dumb', GIT_TERMINAL_PROMPT: '0' };
}
