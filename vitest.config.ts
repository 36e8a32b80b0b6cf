import { defineConfig } from 'vitest/config';

/** The user's own key store keeps nothing of what tests store. */
const env = { WEXA_DESKTOP_KEY_STORE: 'none' };

export default defineConfig({
  test: {
    // Tests bring a page's storage themselves, where they need one.
    execArgv: ['--no-experimental-webstorage'],
    globalSetup: 'test/support/run-folder.ts',
    projects: [
      {
        test: {
          name: 'unit',
          env,
          setupFiles: 'test/support/patience.ts',
          include: ['src/**/*.test.{ts,tsx}', 'companions/**/*.test.ts'],
          testTimeout: 30_000,
        },
      },
      {
        test: {
          name: 'roads',
          env,
          setupFiles: 'test/support/patience.ts',
          include: ['test/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
