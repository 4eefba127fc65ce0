import { readdirSync, readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import type { Plugin } from 'vite';
import { defineConfig } from 'vitest/config';
import { findChromium } from './scripts/chromium.mjs';
import { SummaryReporter } from './scripts/summary-reporter.ts';
import { PATIENCE } from './tests/patience.ts';

const executablePath = findChromium();

/** Android's web view has a smallest font, too. The others, a mouse, are Playwright's own, which these replace. */
const BLINK_SETTINGS = [
  'minimumFontSize=8',
  ...['primaryHoverType=2', 'availableHoverTypes=2', 'primaryPointerType=4', 'availablePointerTypes=4'],
].join();

const common = {
  // Much longer than what a test waits for, which then says what was missing: a busy computer fails none.
  testTimeout: 30 * PATIENCE,
  hookTimeout: 30 * PATIENCE,
  expect: { poll: { timeout: PATIENCE } },
  setupFiles: ['./tests/setup.ts'],
};

const IN_BROWSER = ['node_modules', 'dist', '**/*.browser.test.ts', '**/*.app.test.ts'];

const replacesModules = (file: string) =>
  file.endsWith('.test.ts') && /\bvi\.(mock|doMock|resetModules)\(/.test(readFileSync(file, 'utf8'));

/** Files that can't share their modules: they start machines, or have modules replaced. */
const ALONE = [
  '{sim,tests}/**/*.test.ts',
  ...['ext-framework', 'exts', 'main'].flatMap((layer) =>
    readdirSync(layer, { recursive: true, encoding: 'utf8' })
      .map((file) => `${layer}/${file}`)
      .filter(replacesModules),
  ),
];

/** Whatever looks for files by their names is read anew: the cache would know only those of the first run. */
const findNewFiles: Plugin = {
  name: 'find-new-files',
  configureVitest({ experimental_defineCacheKeyGenerator: define }) {
    define(({ sourceCode }) => (/import\.meta\.glob<|import\(`/.test(sourceCode) ? false : undefined));
  },
};

export default defineConfig({
  test: {
    silent: 'passed-only',
    // Faster from the second run on; the first one, as in a clean clone, would be slower.
    experimental: { fsModuleCache: !process.env.CI },
    // The files of the whole app, which come first, wait more than they work: the others fill the gaps.
    maxWorkers: availableParallelism() + 2,
    reporters: [['default', { summary: false }], new SummaryReporter()],
    projects: [
      {
        extends: './vite.config.ts',
        plugins: [findNewFiles],
        test: {
          ...common,
          name: 'unit',
          include: ['**/*.test.ts'],
          exclude: [...IN_BROWSER, ...ALONE],
          environment: 'node',
          // Most of their time would go into importing the same modules again.
          isolate: false,
          setupFiles: [...common.setupFiles, './tests/leave-nothing.ts'],
        },
      },
      {
        extends: './vite.config.ts',
        plugins: [findNewFiles],
        test: {
          ...common,
          name: 'sim',
          include: ALONE,
          exclude: IN_BROWSER,
          environment: 'node',
        },
      },
      {
        extends: './vite.config.ts',
        test: {
          ...common,
          name: 'browser',
          include: ['**/*.browser.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath, args: [`--blink-settings=${BLINK_SETTINGS}`] },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: './vite.config.ts',
        test: {
          ...common,
          name: 'app',
          include: ['tests/**/*.app.test.ts'],
          globalSetup: './tests/harness/page-server.ts',
          environment: 'node',
        },
      },
    ],
  },
});
