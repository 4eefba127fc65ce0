import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Lets a simulated user tap around on a machine's pages and leave them at any moment, and reports what is wrong afterwards:
 * "npm run taps -- LR360SIM0004 --pages /deviceSetting --start 'Calibration, Calibrate' --count 100".
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    pages: { type: 'string', default: '/deviceSetting' },
    start: { type: 'string', default: '' },
    switches: { type: 'string', default: '{}' },
    seed: { type: 'string', default: '1' },
    count: { type: 'string', default: '50' },
  },
});
const { pages, start, switches, seed, count } = values;

const vitest = spawn('node_modules/.bin/vitest', ['run', '--project', 'app', 'tests/taps.app.test.ts'], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: {
    ...process.env,
    TAPS: positionals[0] ?? 'LR360SIM0004',
    TAP_PAGES: pages,
    TAP_START: start,
    TAP_SWITCHES: switches,
    TAP_SEED: seed,
    TAP_COUNT: count,
  },
});
whenNpmEnds(() => vitest.kill());
vitest.on('close', (status) => {
  process.exitCode = status ?? 1;
});
