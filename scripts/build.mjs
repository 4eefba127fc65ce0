import { existsSync, readdirSync } from 'node:fs';
import { cp, rm, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { installPackages } from './install.mjs';
import { collectLicences } from './licences.mjs';

installPackages();
// The tests run this build, too, with another NODE_ENV: with that, the host would include the extensions' sources.
process.env.NODE_ENV = 'production';
const { build } = await import('vite');

// The tests build into a folder of their own.
const [folder = 'dist'] = process.argv.slice(2);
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
await rm(folder, { recursive: true, force: true });
// Each mode writes into its own folder, and `host` beside them, so that the builds can run side by side without deleting
// each other's files.
const intoFolder = {
  name: 'into-folder',
  config: ({ build }) => ({
    build: { outDir: join(folder, relative('dist', build.outDir)), emptyOutDir: false },
  }),
};
const licences = collectLicences();
const plugins = [licences.plugin, intoFolder];
const worker = { plugins: () => [licences.plugin] };
const results = await Promise.allSettled(
  modes.map((mode) => build({ mode, plugins, worker, logLevel: 'error' })),
);
// The app installs the language packs where the page can replace them.
await cp('main/lang', join(folder, 'main/lang'), { recursive: true });
await writeFile(join(folder, 'licences.txt'), licences.text());
const failed = modes.filter((_, index) => results[index].status === 'rejected');
if (failed.length) {
  for (const { reason } of results) if (reason) console.error(reason.message);
  console.error(`\nThe build failed: ${failed.join(', ')}`);
  process.exit(1);
}
const seconds = ((performance.now() - started) / 1000).toFixed(1);
console.log(`${folder}/ holds the app and ${extensions.length} extensions (${seconds} s)`);
