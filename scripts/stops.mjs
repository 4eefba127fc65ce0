import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Has users stop all that a machine can do, at each request that the app sends for it and at each call to the phone, and
 * tells what goes on behind the stop: "npm run stops -- gavro uv". Parts of their names choose some works:
 * "npm run stops -- gavro --works 'frame|photo'". The lines of machines are the files of tests/stops/.
 *
 * "--jobs 100" has jobs and frames end after so many ms, "--answers 6000" has the machine answer so late. With "--anew" the
 * user begins the work once more right behind his stop, and is told what ends it then; some works end by themselves.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    works: { type: 'string', default: '' },
    jobs: { type: 'string', default: '' },
    answers: { type: 'string', default: '' },
    anew: { type: 'boolean', default: false },
  },
});

const files = positionals.map((name) => `tests/stops/${name}.test.ts`);
const vitest = spawn('node_modules/.bin/vitest', ['run', '--project', 'sim', ...files], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: {
    ...process.env,
    STOPS: positionals.join('|'),
    STOP_WORKS: values.works,
    STOP_JOBS: values.jobs,
    STOP_ANSWERS: values.answers,
    STOP_ANEW: values.anew ? '1' : '',
  },
});
whenNpmEnds(() => vitest.kill());
vitest.on('close', (status) => {
  process.exitCode = status ?? 1;
});
