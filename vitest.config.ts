import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    // Tests bring a page's storage themselves, where they need one.
    execArgv: ['--no-experimental-webstorage'],
    projects: [
      {
        test: {
          name: 'unit',
          setupFiles: 'test/support/patience.ts',
          include: ['src/**/*.test.{ts,tsx}', 'companions/**/*.test.ts'],
          testTimeout: 30_000,
        },
      },
      {
        test: {
          name: 'roads',
          setupFiles: 'test/support/patience.ts',
          include: ['test/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
