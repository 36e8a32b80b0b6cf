import { defineConfig } from 'vitest/config';

/**
 * The user's own key store keeps nothing of what tests store, their language changes no texts, and
 * Git neither signs nor runs hooks of theirs.
 */
const env = {
  WEXA_DESKTOP_KEY_STORE: 'none',
  LC_ALL: 'C.UTF-8',
  GIT_CONFIG_GLOBAL: '/dev/null',
  GIT_CONFIG_NOSYSTEM: '1',
};

/** For what never comes. On a busy machine, a whole story may take minutes. */
const LIMIT_MS = 600_000;
/** For any single thing, as in `test/support/patience.ts`: a test that misses one names it. */
const STEP_LIMIT_MS = 60_000;
const shared = {
  env,
  setupFiles: 'test/support/patience.ts',
  testTimeout: LIMIT_MS,
  hookTimeout: LIMIT_MS,
  expect: { poll: { timeout: STEP_LIMIT_MS } },
};

export default defineConfig({
  test: {
    // Tests bring a page's storage themselves, where they need one.
    execArgv: ['--no-experimental-webstorage'],
    globalSetup: 'test/support/run-folder.ts',
    projects: [
      {
        test: {
          ...shared,
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'companions/**/*.test.ts'],
        },
      },
      {
        test: {
          ...shared,
          name: 'roads',
          include: ['test/**/*.test.ts'],
        },
      },
    ],
  },
});
