import { spawn } from 'node:child_process';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Lets the simulated machines make random designs, and compares the results with the drawings: "npm run designs -- 1000"
 * tries a thousand, "npm run designs -- 1 902" the one with the number 902.
 */
const [count = '1000', first = '1'] = process.argv.slice(2);

const vitest = spawn('node_modules/.bin/vitest', ['run', 'tests/designs', '--silent'], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: { ...process.env, DESIGNS: count, FIRST_DESIGN: first },
});
whenNpmEnds(() => vitest.kill());
vitest.on('close', (status) => {
  process.exitCode = status ?? 1;
});
