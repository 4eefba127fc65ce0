import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findChromium } from './scripts/chromium.mjs';
import { SummaryReporter } from './scripts/summary-reporter.ts';

const executablePath = findChromium();

/** Machines that run the tests may be busy: a time-out finds hangs, not slowness. */
const testTimeout = 30_000;

export default defineConfig({
  test: {
    silent: 'passed-only',
    reporters: [['default', { summary: false }], new SummaryReporter()],
    projects: [
      {
        extends: './vite.config.ts',
        test: {
          name: 'unit',
          include: ['**/*.test.ts'],
          exclude: ['node_modules', 'dist', '**/*.browser.test.ts', '**/*.app.test.ts'],
          environment: 'node',
          testTimeout,
          isolate: false,
          setupFiles: ['./tests/node-setup.ts'],
        },
      },
      {
        extends: './vite.config.ts',
        test: {
          name: 'browser',
          include: ['**/*.browser.test.ts'],
          testTimeout,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: './vite.config.ts',
        test: {
          name: 'app',
          include: ['tests/**/*.app.test.ts'],
          globalSetup: './tests/harness/page-server.ts',
          environment: 'node',
          testTimeout: 90_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
