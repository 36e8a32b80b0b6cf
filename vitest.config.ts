import { defineConfig } from 'vitest/config';

/** The user's own key store keeps nothing of what tests store. */
const env = { WEXA_DESKTOP_KEY_STORE: 'none' };

/** For what never comes: `test/support/patience.ts` waits half as long for any single thing. */
const LIMIT_MS = 120_000;
const shared = {
  env,
  setupFiles: 'test/support/patience.ts',
  testTimeout: LIMIT_MS,
  hookTimeout: LIMIT_MS,
  expect: { poll: { timeout: LIMIT_MS / 2 } },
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
