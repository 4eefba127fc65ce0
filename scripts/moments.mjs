import { spawn } from 'node:child_process';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Tries a cancel at every moment of a job, in every state of the link: "npm run moments -- new old" names the
 * machines of tests/moments/machines.ts. Parts of the rows' names choose some of them:
 * "npm run moments -- old --rows 'framing|waiting, link up'".
 */
const names = process.argv.slice(2);
const at = names.indexOf('--rows');
const [, rows = ''] = at < 0 ? [] : names.splice(at, 2);

const vitest = spawn('node_modules/.bin/vitest', ['run', '--project', 'app', 'tests/moments.app.test.ts'], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: { BENCHES: '3', ...process.env, MOMENTS: names.join(' ') || 'new old', ROWS: rows },
});
whenNpmEnds(() => vitest.kill());
vitest.on('close', (status) => {
  process.exitCode = status ?? 1;
});
