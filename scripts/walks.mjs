import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { whenNpmEnds } from './when-npm-ends.mjs';

/*
 * Lets simulated users do anything at any time around the machines, and reports where a job doesn't go as the app says:
 * "npm run walks -- LR360 Gavro --seed 100 --count 50". A reported walk is repeated by its seed, or by its steps:
 * "npm run walks -- Gavro --steps 'upload, button, cancel +300, button'". Switches of
 * sim/machines/machine.ts make the machine behave in another way: "--machine 'answersFirst, oneJob, orderDelay=1300'".
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    seed: { type: 'string', default: '1' },
    count: { type: 'string' },
    steps: { type: 'string' },
    machine: { type: 'string', default: '' },
  },
});
const { seed, steps, machine, count = steps ? '1' : '100' } = values;

const vitest = spawn('node_modules/.bin/vitest', ['run', '--project', 'sim', 'tests/walks'], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: {
    ...process.env,
    WALKS: positionals.join('|') || 'LR360',
    WALK_SEED: seed,
    WALK_COUNT: count,
    WALK_MACHINE: machine,
    ...(steps && { WALK_STEPS: steps }),
  },
});
whenNpmEnds(() => vitest.kill());
vitest.on('close', (status) => {
  process.exitCode = status ?? 1;
});
