import { defineConfig } from 'vitest/config';

/** Unit tests stand beside their modules and run without a page. Browser tests: tests/vitest.config.ts. */
export default defineConfig({
  test: {
    include: ['app/**/*.test.ts', 'host/**/*.test.ts', 'services/**/*.test.ts'],
    passWithNoTests: true,
    // None takes a second by itself; a busy machine may take ten times as long.
    testTimeout: 20_000,
  },
});
