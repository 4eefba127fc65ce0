/*
 * Plays random rounds of taps against one simulated machine, and runs only when TAPS names it. The
 * environment supplies the range of seeds, the pages, the buttons to tap first and the switches.
 * Each seed goes through tryRound, whose steps and findings are printed to stderr, not asserted.
 */
import { test } from 'vitest';
import { createDice } from '@/canvas/testing/dice';
import { startNativeScreens } from './harness/native-screens';
import { tryRound } from './taps/round';

/** `npm run taps` names the machine by its serial number. */
const { TAPS = '', TAP_PAGES = '', TAP_START = '', TAP_SWITCHES = '{}' } = process.env;
const first = Number(process.env.TAP_SEED);
const count = Number(process.env.TAP_COUNT);
const listOf = (text: string) => text.split(/ *, */).filter(Boolean);

test.runIf(TAPS)(
  'the machine is at rest after a user has left in the middle of something',
  {
    timeout: 3 * 3_600_000,
    retry: 0,
  },
  async () => {
    const { page, errors, machineOf, connect, call } = await startNativeScreens({ speed: 10 });
    const machine = machineOf(TAPS);
    await connect(TAPS);
    // In the background, this page would hardly draw any more.
    page.on('popup', (opened) => opened.close());
    machine.setSwitches(JSON.parse(TAP_SWITCHES));
    const paths = listOf(TAP_PAGES);
    // One map of taps serves all rounds, so a later round prefers what earlier ones tapped least.
    const scene = { page, machine, errors, taps: new Map<string, number>(), start: listOf(TAP_START) };
    for (let seed = first; seed < first + count; seed++) {
      // With three pages, seed 7 takes paths[1] and rolls with 7 * 7919 = 55433.
      const path = paths[seed % paths.length]!;
      const { steps, odd } = await tryRound({ ...scene, path, roll: createDice(seed * 7919) });
      process.stderr.write(`${seed} ${path}: ${steps.join(', ')}\n`);
      for (const line of odd) process.stderr.write(`      ${line}\n`);
      // A job that outlives its round would disturb the next.
      if (machine.job.phase !== 'idle') machine.job.stop();
      if (!(await call<{ connected: boolean }>('connected')).connected) await connect(TAPS);
    }
  },
);
