import { defineConfig } from 'vitest/config';

/** Whole flows in a real browser: `npx vitest run --config tests/vitest.config.ts [file]`. */
export default defineConfig({
  test: {
    include: ['tests/**/*.test.ts'],
    globalSetup: 'tests/build-once.ts',
    testTimeout: 180_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 10_000 } },
    // Each worker has a browser of its own, which takes about as much as the worker itself; often both only wait.
    maxWorkers: '75%',
    // On a busy machine two pages and a service may miss each other by a moment; a real fault fails again.
    retry: 1,
  },
});
