import { existsSync, readdirSync } from 'node:fs';
import { cp, rm, writeFile } from 'node:fs/promises';
import { installPackages } from './install.mjs';
import { collectLicences } from './licences.mjs';

installPackages();
const { build } = await import('vite');

const extensions = readdirSync('exts').filter((name) => existsSync(`exts/${name}/index.ts`));
const modes = [
  'vue',
  'ui',
  'host',
  'recaptcha',
  'planner-admin',
  ...extensions.map((name) => `exts/${name}`),
];

const started = performance.now();
await rm('dist', { recursive: true, force: true });
// Each mode writes into a folder of its own, and `host` beside them: no build waits for another.
const licences = collectLicences();
const plugins = [licences.plugin];
const results = await Promise.allSettled(
  modes.map((mode) => build({ mode, plugins, worker: { plugins: () => plugins }, logLevel: 'error' })),
);
const failed = modes.filter((_, index) => results[index].status === 'rejected');
if (failed.length) {
  for (const { reason } of results) if (reason) console.error(reason.message);
  console.error(`\nThe build failed: ${failed.join(', ')}`);
  process.exit(1);
}
// The app installs the language packs where the page can replace them.
await cp('main/lang', 'dist/main/lang', { recursive: true });
await writeFile('dist/licences.txt', licences.text());
const seconds = ((performance.now() - started) / 1000).toFixed(1);
console.log(`dist/ holds the app and ${extensions.length} extensions (${seconds} s)`);
