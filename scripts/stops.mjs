import { spawn } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Lets simulated users stop everything that a machine can do, at each request that the app sends for it and at each call to
 * the phone, and reports what still goes on after the stop: "npm run stops -- gavro uv". Parts of their names select some
 * works: "npm run stops -- gavro --works 'frame|photo'". The lines of machines are the files of tests/stops/; without a name
 * all of them are tried, which takes hours.
 *
 * "--jobs 100" ends jobs and frames after so many ms, "--answers 6000" delays the machine's answers by so many. With
 * "--anew" the user begins the work again right after his stop, and the report says what ends it then; some works end by
 * themselves.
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

const ENDING = '.test.ts';
const allLines = () =>
  readdirSync('tests/stops')
    .filter((file) => file.endsWith(ENDING))
    .map((file) => file.slice(0, -ENDING.length));
const lines = positionals.length > 0 ? positionals : allLines();
const files = lines.map((name) => `tests/stops/${name}${ENDING}`);
const vitest = spawn('node_modules/.bin/vitest', ['run', '--project', 'sim', ...files], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: {
    ...process.env,
    STOPS: lines.join('|'),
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
