import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Has users stop all that a machine can do, at each request that the app sends for it and at each call to the phone, and
 * tells what goes on behind the stop: "npm run stops -- gavro uv". Parts of their names choose some works:
 * "npm run stops -- gavro --works 'frame|photo'". The lines of machines are the files of tests/stops/.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { works: { type: 'string', default: '' } },
});

const files = positionals.map((name) => `tests/stops/${name}.test.ts`);
const vitest = spawn('node_modules/.bin/vitest', ['run', '--project', 'sim', ...files], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: { ...process.env, STOPS: positionals.join('|'), STOP_WORKS: values.works },
});
whenNpmEnds(() => vitest.kill());
vitest.on('close', (status) => {
  process.exitCode = status ?? 1;
});
